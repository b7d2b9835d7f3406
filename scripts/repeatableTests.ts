import * as fc from "fast-check";

// A landing isn't judged by chance: CI tells the same stories each time, and everybody else new ones.
if (process.env.CI) fc.configureGlobal({ seed: 1 });
