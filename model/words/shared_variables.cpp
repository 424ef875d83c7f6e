/*
 * Gives the words that the header declares extern their single definition.
 */
#include "model/words/shared_variables.h"

TWFvar<int> MediaFeeding;
TWFvar<float> MediaFeedingSpeed;
TWFvar<double> MediaFeedForward;
TWFvar<unsigned char> MediaIsMoving;
TWFvar<float> AverageProductionSpeed;
TWFvar<bool> PrintingON;
