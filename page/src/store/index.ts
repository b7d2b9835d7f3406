export { composeStoreSlices } from "./composeStoreSlices.ts";
export { createCurrentValue } from "./currentValue.ts";
export { bindEventChannelPolicy, createEventChannel } from "./eventChannel.ts";
export { createKeptRecords } from "./keptRecords.ts";
export { forgetText, keepText, restoreKeptTexts } from "./keptTexts.ts";
export { createRegistry } from "./registry.ts";
export type { RootStore } from "./sliceStore.ts";
export { defineStorePort, type StorePort } from "./storePort.ts";
export { defineStoreSlice } from "./storeSlice.ts";
