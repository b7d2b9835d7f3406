import { z } from "zod";
import { channel, edgeEvent } from "../edge.ts";
import type { EdgeInput } from "./argumentRules.ts";
import { assetRemoteStateSchema } from "./assets.ts";

const assetTransferConfigurationSchema = z.object({
  /** The hosted service's. The user's sign-in goes along with what is asked there. */
  apiBaseUrl: z.string(),
});
export type AssetTransferConfiguration = EdgeInput<typeof assetTransferConfigurationSchema>;

export const transferChannels = {
  configureAssetTransfers: channel<[configuration: AssetTransferConfiguration], void>({
    name: "localproject/configure-asset-transfers",
    args: z.tuple([assetTransferConfigurationSchema]),
  }),
};

const assetTransferProgressSchema = z.object({
  projectId: z.string(),
  assetId: z.string(),
  direction: z.enum(["upload", "download"]),
  remoteState: assetRemoteStateSchema.optional(),
  bytesTransferred: z.number(),
  byteLength: z.number(),
  transferState: z.enum(["pending", "active", "completed", "failed"]),
  /** For the user: why it failed, in the hosted service's words, or why it can't go on yet. */
  refusal: z.string().optional(),
});
export type AssetTransferProgress = EdgeInput<typeof assetTransferProgressSchema>;

const assetTransferCompleteSchema = z.object({ projectId: z.string() });
export type AssetTransferComplete = EdgeInput<typeof assetTransferCompleteSchema>;

export const localProjectEvents = {
  assetTransferProgress: edgeEvent<AssetTransferProgress>({
    name: "localproject/asset-transfer-progress",
    payload: assetTransferProgressSchema,
  }),
  /** After every transfer that has reached its end. */
  assetTransferComplete: edgeEvent<AssetTransferComplete>({
    name: "localproject/asset-transfer-complete",
    payload: assetTransferCompleteSchema,
  }),
};
