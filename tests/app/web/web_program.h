/*
 * Gives each test a fresh program of its own, with short ways to fetch a page as text or as parsed
 * JSON.
 */
#pragma once

#include <gtest/gtest.h>

#include <QJsonDocument>
#include <string>

#include "support/test_program.h"

/// The whole program, asked through its web server.
class WebProgram : public testing::Test {
 protected:
  std::string Body(const std::string& path) { return program.Get(path).body; }
  QJsonDocument Json(const std::string& path) {
    return QJsonDocument::fromJson(QByteArray::fromStdString(Body(path)));
  }

  TestProgram program{11};
};
