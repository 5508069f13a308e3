// This module has none of the entries.
int unrelated;
