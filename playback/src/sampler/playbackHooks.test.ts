/*
 * Checks the two hooks through which a playback engine is reached: one asks it to refresh its
 * audio, the other to take over the project while it plays. Both are tried without an engine, with
 * one bound, and after it is unbound.
 */
import { DEFAULT_COMPOSITION_SETTINGS } from "@corvane/page/appState";
import { requestPlaybackRefresh } from "@corvane/page/project/read";
import { expect, it, vi } from "vitest";
import { projectState } from "../plans/testing/projectState.ts";
import {
  adoptWhilePlaying,
  bindAdoptWhilePlayingRefresher,
  bindPlaybackAudioRefresh,
  createAdoptWhilePlayingRefresher,
  requestPlaybackAudioRefresh,
} from "./index.ts";

it("lets the engine hear of every change that can be heard", async () => {
  const request = { reason: "preset-preview", instrumentTrackIds: ["keys"] } as const;
  expect(await requestPlaybackAudioRefresh(request)).toEqual({ ok: true });
  const refresh = vi.fn(async () => ({ ok: false }));
  const unbind = bindPlaybackAudioRefresh(refresh);
  // One binding serves both ways of asking, the sampler's own and the project's, so both get the
  // engine's refusal.
  expect([await requestPlaybackAudioRefresh(request), await requestPlaybackRefresh(request)]).toEqual([
    { ok: false },
    { ok: false },
  ]);
  unbind();
  // After unbinding, this request no longer reaches the handler, which keeps its two calls.
  await requestPlaybackRefresh(request);
  expect(refresh.mock.calls).toEqual([[request], [request]]);
});

it("takes the project over only while it plays, at its length in beats", async () => {
  const refreshTransport = vi.fn(async () => ({ ok: true }));
  const activeCompositionSettings = { ...DEFAULT_COMPOSITION_SETTINGS, compositionLength: 8, timeSignature: "3/4" };
  let isPlaying = false;
  const unbind = bindAdoptWhilePlayingRefresher(
    createAdoptWhilePlayingRefresher({
      isPlaying: () => isPlaying,
      readAccepted: () => ({ ...projectState([]), activeCompositionSettings }),
      refreshTransport,
    }),
  );
  expect(adoptWhilePlaying()).toBeNull();
  isPlaying = true;
  expect(await adoptWhilePlaying()).toEqual({ ok: true });
  // Taking over begins while it plays but waits a task before it looks again. The stop in the next
  // line comes first, so it ends well without a second call to the transport.
  const stopped = adoptWhilePlaying();
  isPlaying = false;
  expect(await stopped).toEqual({ ok: true });
  // 8 bars of 3/4 make 24 beats.
  expect(refreshTransport).toHaveBeenCalledExactlyOnceWith({}, 24);
  unbind();
  expect(adoptWhilePlaying()).toBeNull();
});
