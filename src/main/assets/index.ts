export * from "./assetApiClient.ts";
export * from "./defaultAssetApiClient.ts";
export * from "./transferRetries.ts";
