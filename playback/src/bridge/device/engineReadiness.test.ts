/*
 * Follows one bridge through a start, a restart of its host and a second setup, and checks at
 * which points a refused command batch reaches the fatal error handler. Each pair holds the
 * batch's answer and the messages gathered so far.
 */
import { expect, it, vi } from "vitest";
import { MockSidecarTransport, type SidecarMessage } from "../../host/index.ts";
import { ExportRoutingBuilder } from "../../plans/offline/exportRoutingBuilder.ts";
import { BridgeParts } from "../bridgeParts.ts";

class RestartingHost extends MockSidecarTransport {
  restart(): void {
    const payload = { generation: 2, replayed: {} };
    this.deliver({ type: "event", event: "sidecar_restarted", payload } as unknown as SidecarMessage);
  }
}

it("tells of what the engine refuses only once it was set up", async () => {
  const failures: string[] = [];
  const transport = new RestartingHost();
  const { client, commandBatch, readiness } = new BridgeParts(
    {
      transport,
      resolveSamplePath: async () => "/sample.wav",
      readDesiredRuntime: () => ({ projectId: null, trackParams: () => null, masterVolumeDb: 0, tempoBpm: null }),
      onFatalError: ({ message }) => void failures.push(message),
    },
    new ExportRoutingBuilder(),
  );
  // Such as for a key that is played while the engine starts.
  const openMaster = () => commandBatch.sendAndAwait([{ type: "set_master", gain: 1, rampMs: 0 }], "test");
  // No rate has been configured yet, and without one a refusal is answered with false but not
  // reported.
  expect([await openMaster(), failures]).toEqual([false, []]);
  expect([await readiness.waitForProcessorRunning(), await openMaster()]).toEqual([true, true]);

  const refuse = vi.spyOn(client, "commandBatch").mockRejectedValue(new Error("No."));
  transport.restart();
  expect([await openMaster(), failures]).toEqual([false, []]);
  expect(await readiness.waitForProcessorRunning()).toBe(true);
  // The client refuses just as it did after the restart. What differs is the setup in between,
  // which makes this refusal a real failure.
  expect([await openMaster(), failures]).toEqual([false, [expect.stringContaining("No.")]]);
  refuse.mockRestore();
});
