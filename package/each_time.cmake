# CPack reads this file whenever it makes the package.

# Each build of the package gets the time as its release number, because apt does not install a newer build that has the
# same number.
string(TIMESTAMP CPACK_DEBIAN_PACKAGE_RELEASE "%Y%m%d%H%M%S" UTC)

# With these tools CPack finds the libraries on which the package depends. Without them it would make a package that
# asks for no libraries, so a missing tool is an error here.
foreach(tool dpkg-shlibdeps file)
  find_program(has_${tool} ${tool} REQUIRED)
endforeach()
