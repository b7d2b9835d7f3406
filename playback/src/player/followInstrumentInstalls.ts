import { instrumentBaseId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { selectInstrumentIdsByTrack } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "../bridge/index.ts";
import { instrumentInstallService } from "../library/index.ts";
import { requestPlaybackAudioRefresh } from "../sampler/index.ts";

/**
 * An instrument that was chosen before it was downloaded is heard as soon as it is there, also while the song plays. One
 * that is removed falls silent with the song's next start, as the user is told: the engine still has its samples.
 */
export function followInstrumentInstalls(player: MultiTrackPlayer): () => void {
  const { getAllInstallRecords, hydrate, subscribe } = instrumentInstallService;
  const idsOf = (status: "installing" | "installed") =>
    getAllInstallRecords().flatMap((record) => (record.status === status ? record.instrumentId : []));
  let installing = idsOf("installing");
  let installed = idsOf("installed");
  // Those of earlier days are read only after the start, and nobody is told of them.
  hydrate().then(
    () => {
      installed = idsOf("installed");
    },
    (error) => pageLogger.warn("[playback] The installed instruments can't be read:", error),
  );
  return subscribe(() => {
    const known = getAllInstallRecords().map(({ instrumentId }) => instrumentId);
    const changed = [
      ...idsOf("installed").filter((id) => installing.includes(id)),
      ...installed.filter((id) => !known.includes(id)),
    ];
    installing = idsOf("installing");
    installed = idsOf("installed");
    if (changed.length === 0) return;
    prepareTracksOf(player, changed).catch((error) =>
      pageLogger.warn("[playback] An instrument that has come or gone isn't played accordingly yet:", error),
    );
  });
}

async function prepareTracksOf(player: MultiTrackPlayer, instrumentIds: readonly string[]): Promise<void> {
  const presets = Object.entries(selectInstrumentIdsByTrack(getWorkingAppView())).filter(([, presetId]) =>
    instrumentIds.includes(instrumentBaseId(presetId)),
  );
  if (presets.length === 0) return;
  await Promise.all(
    presets.map(([trackId, presetId]) => {
      if (!instrumentInstallService.isInstalled(instrumentBaseId(presetId))) player.dropInstrument(trackId);
      return player.prepareTrack(trackId, presetId);
    }),
  );
  const instrumentTrackIds = presets.map(([trackId]) => trackId);
  await requestPlaybackAudioRefresh({ reason: "instrument-assign", instrumentTrackIds });
}
