#pragma once

// Finds the values of parameters that fit best what was measured: the model is simulated again and again, and after each
// pass the values follow the gradient of the squared weighted residuals.
struct Pes {
  int IN = 0;
};
