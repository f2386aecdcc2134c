// Installed before every unit test.
