import { isAudioTrack } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import type { AudioProjectionSink } from "../../../appState/audioProjection.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { onProjectAdoption } from "../../core/adoption/adoptionSummary.ts";
import { currentProjectSession, pendingSessionIntents } from "../../core/projectSession.ts";
import { trackInstrumentOf } from "../selectors/trackRecords.ts";
import { effectParameters } from "./effectParameters.ts";
import { mixerParameters } from "./mixerParameters.ts";
import { getParameterOverlay } from "./parameterInteractionSlice.ts";
import { parameterRuntime, requestPlaybackRefresh } from "./parameterRuntime.ts";

/** Lets changes of the project be heard, whoever made them. */
interface SidecarAudioClient extends AudioProjectionSink {
  /** Tells the player all that the project says of its tracks: for a player that is new. */
  resyncTracks(): void;
  /** Ends when everything that was asked for has been done. */
  idle(): Promise<void>;
}

/** Whatever a hand is on at this moment stays as the hand has it. */
export function createSidecarAudioClient(onEffectsApplied: () => void = () => {}): SidecarAudioClient {
  let instruments: Promise<void> = Promise.resolve();
  let geometry: Promise<unknown> = Promise.resolve();

  function applyParams(trackIds: readonly string[]): void {
    const runtime = parameterRuntime.current();
    if (!runtime) return;
    const { tracks } = getAppView().entities;
    let hasAppliedEffects = false;
    for (const trackId of trackIds) {
      const track = tracks.get(trackId);
      if (!track) continue;
      if (!getParameterOverlay({ domain: "mixer", trackId })) {
        runtime.applyMixerRuntime(trackId, mixerParameters.captureDurable(track));
      }
      if (getParameterOverlay({ domain: "effect", trackId })) continue;
      runtime.applyEffectRuntime(trackId, effectParameters.captureDurable(track));
      hasAppliedEffects = true;
    }
    if (hasAppliedEffects) onEffectsApplied();
  }

  /** They load side by side. The plan follows when those of earlier changes are there too. */
  function applyInstruments(trackIds: readonly string[]): void {
    const loading = Promise.all(trackIds.map(applyInstrument));
    instruments = instruments.then(async () => {
      const instrumentTrackIds = (await loading).filter((trackId) => trackId !== null);
      if (instrumentTrackIds.length === 0) return;
      const follow = () => refresh({ reason: "adoption", instrumentTrackIds });
      // The plan is made of what the store has, and that may not have the edit yet.
      const stored = nextStored(instrumentTrackIds);
      if (!(await follow())) void stored.then(follow);
    });
  }

  return {
    apply({ stamp, params, instrument, geometry: moved, transport, automation }) {
      const isCurrent =
        getAppView().projectId === stamp.projectId && currentProjectSession()?.sessionId === stamp.sessionId;
      if (!isCurrent) return;
      if (params.length > 0) applyParams(params);
      if (instrument.length > 0) applyInstruments(instrument);
      if (moved || transport.meter) {
        geometry = refresh({ reason: "adoption", instrumentTrackIds: [], geometry: true });
      } else if (automation) {
        refresh({ reason: "automation", instrumentTrackIds: [] });
      }
    },
    resyncTracks() {
      const { projectId, lists } = getAppView();
      const trackIds = lists.tracksByProject.get(projectId) ?? [];
      applyParams(trackIds);
      applyInstruments(trackIds);
    },
    async idle() {
      await Promise.all([instruments, geometry]);
    },
  };
}

/** Ends with the next state of the store that has all that was done to these tracks, and not just an earlier edit. */
function nextStored(trackIds: readonly string[]): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const stop = onProjectAdoption(() => {
    const session = currentProjectSession();
    const underWay = session ? pendingSessionIntents(session) : [];
    if (underWay.some(({ patch }) => trackIds.some((id) => patch.tracks?.[id]))) return;
    stop();
    resolve();
  });
  return promise;
}

/** Answers the track if it has got another instrument. */
async function applyInstrument(trackId: string): Promise<string | null> {
  const track = getAppView().entities.tracks.get(trackId);
  const runtime = parameterRuntime.current();
  if (!runtime || !track || isAudioTrack(track) || getParameterOverlay({ domain: "device", trackId })) return null;
  try {
    return (await runtime.applyDeviceRuntime(trackId, trackInstrumentOf(track))) ? trackId : null;
  } catch (error) {
    pageLogger.error("[sidecarAudioClient] Instrument apply failed", error);
    return null;
  }
}

/** Ends with false when the sound couldn't follow. */
async function refresh(request: Parameters<typeof requestPlaybackRefresh>[0]): Promise<boolean> {
  try {
    return (await requestPlaybackRefresh(request)).ok;
  } catch (error) {
    pageLogger.error("[sidecarAudioClient] Playback refresh failed", error);
    return false;
  }
}
