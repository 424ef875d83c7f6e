#include "model/media_profile.h"

constinit MediaProfile CurrentMedia;
