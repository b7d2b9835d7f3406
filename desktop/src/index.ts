export type * from "./desktop.ts";
