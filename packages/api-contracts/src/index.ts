export * from "./projectLayout/pianoRollViewport.ts";
export * from "./projectLayout/projectLayout.ts";
export * from "./projectLayout/trackHeight.ts";
export * from "./projectLayout/velocityLane.ts";
export * from "./projectLayout/zoom.ts";
