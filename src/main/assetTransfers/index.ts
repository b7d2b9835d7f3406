export { AssetTransferWorker } from "./assetTransferWorker.ts";
export {
  getAssetTransferWorker,
  startAssetGc,
  startAssetTransfers,
  stopAssetGc,
  stopAssetTransfers,
} from "./startAssetWorkers.ts";
