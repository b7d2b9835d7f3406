export * from "./bindingStack.ts";
export * from "./composeStoreSlices.ts";
export * from "./currentValue.ts";
export * from "./eventChannel.ts";
export * from "./registry.ts";
export * from "./sliceStore.ts";
export * from "./storePort.ts";
export * from "./storeSlice.ts";
