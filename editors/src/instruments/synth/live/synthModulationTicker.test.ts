/*
 * Checks when the ticker asks the engine to focus a track and whose modulation it returns, using a
 * clock set by hand and a fake bridge.
 */
import { expect, it } from "vitest";
import { createSynthModulationTicker } from "./synthModulationTicker.ts";

it("keeps the engine's focus on the track that is shown, and shows no other's", () => {
  let now = 0;
  const focused: [at: number, trackId: unknown][] = [];
  // Commands are only recorded, so this engine stays on track 3 until the test changes it.
  const engine = { diagnosticsFocusTrackId: 3, synthModulation: { trackId: 3 } };
  const bridge = {
    getRoutingForTrack: (id: string) => (id === "gone" ? undefined : { engineTrackId: Number(id) }),
    getDiagnostics: () => engine,
    sendCommands: ([command]: { trackId?: unknown }[]) => void focused.push([now, command?.trackId]),
  } as unknown as Parameters<ReturnType<typeof createSynthModulationTicker>["tick"]>[0];
  const { tick } = createSynthModulationTicker(() => now);
  const tickAt = (time: number, id: string | null, to = bridge) => {
    now = time;
    return tick(to, id);
  };

  expect([tickAt(0, "3", null), tickAt(0, null), tickAt(0, "gone")]).toEqual([null, null, null]);
  expect(focused).toEqual([]);
  expect(tickAt(1, "3")).toBe(engine.synthModulation);
  expect(tickAt(2, "4")).toBeNull();
  // The engine still reports track 3, so the request is repeated, but only after 500 ms: after 2
  // nothing is sent at 501, which is 499 later, but at 502 it is.
  for (const time of [100, 501, 502, 900, 1001, 1002]) tickAt(time, "4");
  // Once the engine's focus matches, even a much later tick sends nothing.
  engine.diagnosticsFocusTrackId = 4;
  tickAt(9000, "4");
  expect(focused).toEqual([
    [1, 3],
    [2, 4],
    [502, 4],
    [1002, 4],
  ]);
});
