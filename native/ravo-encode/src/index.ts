// A program: it is started by its launcher, and nothing is imported from it.
export {};
