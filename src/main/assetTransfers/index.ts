export * from "./assetGcWorker.ts";
export * from "./assetTransferWorker.ts";
export * from "./startAssetWorkers.ts";
