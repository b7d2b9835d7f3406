/*
 * Connects the page's requests about updates to the update service. Reading the state and changing
 * the channel first wait for the saved channel, so that no answer shows a channel that is about to
 * be replaced.
 */
import { registerPlainEdge, type UpdateSnapshot, updatesEdge } from "@corvane/agent";
import type { PageRequest } from "@corvane/desktop";
import { restartIntoUpdate } from "./restartIntoUpdate.ts";
import { CHANNEL_KEY, isUpdateChannel } from "./updateChannel.ts";
import { requestDesktopUpdateCheck } from "./updateChecks.ts";
import { getUpdateSnapshot, type UpdateService, useChannel } from "./updateService.ts";

export function registerUpdateChannels(
  service: UpdateService,
  assertTrustedSender: (request: PageRequest) => void,
): void {
  registerPlainEdge(
    service.desktop.requests,
    updatesEdge,
    {
      async getState() {
        await service.channelLoaded;
        return getUpdateSnapshot(service);
      },
      checkForUpdates: () => requestDesktopUpdateCheck(service, { manual: true }),
      setChannel: (_, channel) => setChannel(service, channel),
      restart: () => restartIntoUpdate(service),
    },
    { assertTrustedSender, openToAll: ["getState", "checkForUpdates"] },
  );
}

async function setChannel(service: UpdateService, channel: unknown): Promise<UpdateSnapshot> {
  await service.channelLoaded;
  if (!isUpdateChannel(channel)) throw new Error("Unknown update channel");
  if (channel !== service.channel) {
    // The store comes first: when it can't be opened or written, the error goes to the page and
    // the service keeps its old channel.
    const store = await service.openChannelStore();
    store.set(CHANNEL_KEY, channel);
    useChannel(service, channel);
    // Not awaited, so the page has its answer before the feed has; a failed lookup is only logged
    // here.
    void requestDesktopUpdateCheck(service);
  }
  return getUpdateSnapshot(service);
}
