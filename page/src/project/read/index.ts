export * from "./entityIntentSlice.ts";
export * from "./noteProjectionPort.ts";
export type * from "./projectedNote.ts";
export * from "./projectionSlice.ts";
