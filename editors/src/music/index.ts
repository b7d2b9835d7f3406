export * from "./instrumentSound.ts";
export * from "./keysAndScales.ts";
export * from "./metersAndGrids.ts";
