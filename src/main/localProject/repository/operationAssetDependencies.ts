import type { LocalProjectStore } from "./store.ts";

/**
 * Records the assets that an operation needs on the hosted service before it may be sent, within the caller's
 * transaction. Fails on an asset that the project doesn't know.
 */
export function insertOperationAssetDependencies(
  _store: LocalProjectStore,
  _operationId: string,
  _projectId: string,
  _assetIds: readonly string[],
  _createdAt: number,
): void {
  throw new Error("not built yet");
}
