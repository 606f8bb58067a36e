#pragma once

#include "service/HttpService.h"
#include "service/Store.h"

// A page in the service's own plain look. The content is HTML.
QString webPage(const QString& title, const QString& content);

// The product's web site as far as the program opens or fetches it: guided projects, challenges,
// feedback.
class Website {
public:
    Website(HttpService& http, Store& store);
};
