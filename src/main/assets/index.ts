export {
  AssetApiClient,
  type AssetApiConfig,
  AssetApiError,
  type AssetDownloadAuthorization,
  type RemoteAssetGcCollection,
  type RemoteAssetGcSchedule,
} from "./assetApiClient.ts";
export { getAssetApiClient, setUpAssetApi } from "./defaultAssetApiClient.ts";
export { computeTransferRetryDelayMs, isUnansweredRequest } from "./transferRetries.ts";
