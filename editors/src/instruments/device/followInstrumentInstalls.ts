/*
 * Watches the install service and, when an instrument goes from installing to installed, prepares
 * the open project's tracks that use it and then asks for an audio refresh. The service's notice
 * isn't used to tell what has changed; that is found by comparing with the ids that were
 * installing at the notice before.
 */
import { getAppView, instrumentBaseId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getPlaybackControls } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { requestPlaybackAudioRefresh } from "@corvane/playback/sampler";

/** Lets tracks be heard as soon as their instrument has arrived, also while the song plays. Answers how to stop. */
export function followInstrumentInstalls(): () => void {
  // Installs already under way at the start are counted in, so their arrival isn't missed.
  let installing = installingIds();
  return instrumentInstallService.subscribe(() => {
    // Must come before the set is replaced, which would lose the ids that have just finished. An
    // install that failed leaves the set as well, but isn't installed and so is passed over.
    const arrived = [...installing].filter(instrumentInstallService.isInstalled);
    installing = installingIds();
    if (arrived.length > 0) void playInstalled(arrived);
  });
}

const installingIds = (): ReadonlySet<string> =>
  new Set(
    instrumentInstallService
      .getAllInstallRecords()
      .flatMap(({ instrumentId, status }) => (status === "installing" ? [instrumentId] : [])),
  );

async function playInstalled(instrumentIds: readonly string[]): Promise<void> {
  const { projectId, lists, entities } = getAppView();
  // Looks only at the project open now. An empty presetId falls back to instrumentId, and a track
  // without an entity is left out.
  const instrumentTrackIds = (lists.tracksByProject.get(projectId) ?? []).filter((id) => {
    const track = entities.tracks.get(id);
    return track && instrumentIds.includes(instrumentBaseId(track.presetId || track.instrumentId));
  });
  if (instrumentTrackIds.length === 0) return;
  try {
    // The refresh waits until all tracks are prepared, and is skipped if one of them fails.
    // Without playback controls there is nothing to prepare, and the refresh is still asked for.
    await Promise.all(instrumentTrackIds.map((id) => getPlaybackControls()?.prepareTrack(id)));
    await requestPlaybackAudioRefresh({ reason: "instrument-assign", instrumentTrackIds });
  } catch (error) {
    // The subscriber doesn't wait for this function, so an error not caught here would become an
    // unhandled rejection.
    pageLogger.error("[followInstrumentInstalls] Failed to prepare tracks:", error);
  }
}
