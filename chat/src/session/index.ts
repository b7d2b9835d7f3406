export type { SteerHandlers, SteerMessage } from "./turn/steering.ts";
