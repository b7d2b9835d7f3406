import type { PageRequest } from "@corvane/desktop";
import { restartIntoUpdate } from "./restartIntoUpdate.ts";
import { CHANNEL_KEY, isUpdateChannel } from "./updateChannel.ts";
import { requestDesktopUpdateCheck } from "./updateChecks.ts";
import { getUpdateSnapshot, type UpdateService, type UpdateSnapshot, useChannel } from "./updateService.ts";

export function registerUpdateChannels(
  service: UpdateService,
  assertTrustedSender: (request: PageRequest) => void,
): void {
  const { requests } = service.desktop;
  requests.handle("updates/get-state", async () => {
    await service.channelLoaded;
    return getUpdateSnapshot(service);
  });
  requests.handle("updates/check", () => requestDesktopUpdateCheck(service, { manual: true }));
  requests.handle("updates/set-channel", async (request, channel) => {
    assertTrustedSender(request);
    return setChannel(service, channel);
  });
  requests.handle("updates/restart", async (request) => {
    assertTrustedSender(request);
    await restartIntoUpdate(service);
  });
}

async function setChannel(service: UpdateService, channel: unknown): Promise<UpdateSnapshot> {
  await service.channelLoaded;
  if (!isUpdateChannel(channel)) throw new Error("Unknown update channel");
  if (channel !== service.channel) {
    const store = await service.openChannelStore();
    store.set(CHANNEL_KEY, channel);
    useChannel(service, channel);
    void requestDesktopUpdateCheck(service);
  }
  return getUpdateSnapshot(service);
}
