# CPack reads this whenever it makes the package.

# apt passes over a newer build of the same version.
string(TIMESTAMP CPACK_DEBIAN_PACKAGE_RELEASE "%Y%m%d%H%M%S" UTC)

# Without these tools CPack makes a package that does not ask for its libraries.
foreach(tool dpkg-shlibdeps file)
  find_program(has_${tool} ${tool} REQUIRED)
endforeach()
