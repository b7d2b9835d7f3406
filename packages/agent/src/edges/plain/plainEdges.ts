/** Every plain family, as the main process hands them to the page's first script. */
export type PlainEdges = typeof import("./index.ts");
