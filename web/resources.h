#pragma once

/// Builds the framework's web pages and endpoints and enters them into the server's tables, in the order in
/// which they are searched. Called once at start-up, after the application's own pages were entered.
void WEB_CreateResources();
