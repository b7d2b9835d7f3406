/*
 * Runs both workers against a real hosted service and a real local store, with only the windows
 * faked. A sound imported into a project that both sides know has to be uploaded without further
 * prompting, and the open windows have to hear of it.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { setUpAssetApi } from "../assets/index.ts";
import { openStudio } from "../audioFiles/testing/openStudio.ts";
import { getAssetTransferWorker, startAssetGc, startAssetTransfers, stopAssetGc, stopAssetTransfers } from "./index.ts";
import { startHostedService } from "./testing/hostedService.ts";

it("brings sounds to the service while the studio runs, and tells every window", async () => {
  const service = await startHostedService();
  onTestFinished(() => service.stop());
  const { repo, userData } = await openStudio();
  const { id: projectId, name } = await service.createProject();
  await repo.mergeCloudBackedDiscovery({ projectId, name });
  const environment = { AGENT_API_BASE_URL: service.line.url };
  // This has to come before the workers start, as they take the client at that moment.
  setUpAssetApi({ isPackaged: false, environment, readStoredToken: async () => service.token });
  const send = vi.fn();
  const window = (isDestroyed: boolean) => ({ isDestroyed: () => isDestroyed, page: { send } });
  startAssetTransfers({ windows: () => [window(false), window(true), window(false)] as never });
  startAssetGc();

  const sourcePath = join(userData, "take.wav");
  writeFileSync(sourcePath, randomBytes(1000));
  await repo.importCollectedAsset({ projectId, assetId: randomUUID(), sourcePath });
  const completion = ["localproject/asset-transfer-complete", { projectId }];
  // Only the last two calls are compared, one for each of the two windows that aren't destroyed;
  // earlier events don't matter.
  await vi.waitFor(() => expect(send.mock.calls.slice(-2)).toEqual([completion, completion]));
  await Promise.all([stopAssetTransfers(), stopAssetGc()]);
  expect(getAssetTransferWorker()).toBeNull();
});
