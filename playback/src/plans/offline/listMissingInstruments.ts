/*
 * Tells before an export which instruments would stop it. It derives routings and notes much as
 * the export does and applies the same test for which samplers are heard, so both agree on what is
 * needed. Unlike the export, it loads nothing and doesn't wait for downloads. The messages are
 * those that the export itself would throw.
 */
import { instrumentBaseId } from "@corvane/page/appState";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import { instrumentInstallService } from "../../library/installs/instrumentInstallService.ts";
import { type EngineTrackRouting, isSamplerRouting, routingRequestOf } from "../build/planRouting.ts";
import { collectNotesByTrack } from "../notes/collectNotesByTrack.ts";
import type { PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { instrumentName, isInstrumentMissing } from "../samples/missingInstruments.ts";
import { instrumentMissingError } from "./captureExportResources.ts";
import { ExportRoutingBuilder } from "./exportRoutingBuilder.ts";

export interface MissingInstrument {
  readonly instrumentId: string;
  readonly displayName: string;
  /** Why the song can't be exported without it. */
  readonly message: string;
}

/** The instruments of the library that an export of the song needs, and that this computer doesn't have. */
export async function listMissingInstruments(
  project: PlaybackProjectSnapshot,
  notesOfTracksWithoutClips: NotesByTrack,
): Promise<readonly MissingInstrument[]> {
  // A builder for this call alone: the engine's numbers aren't used here, just the ids of track
  // and preset.
  const routings = new ExportRoutingBuilder().buildRoutings(routingRequestOf(project, project.trackIds));
  const heard = heardSamplers(routings, collectNotesByTrack(project, notesOfTracksWithoutClips));
  if (heard.length === 0) return [];
  // The records of installations have to be there before the filter below asks about them.
  await instrumentInstallService.hydrate();
  // Works by track, so an instrument missing on two tracks is listed twice, each time with that
  // track's message.
  const missing = heard.filter(({ presetId }) => isInstrumentMissing(presetId));
  return Promise.all(
    missing.map(async (routing) => ({
      instrumentId: instrumentBaseId(routing.presetId),
      displayName: await instrumentName(routing.presetId),
      message: (await instrumentMissingError(project, routing)).message,
    })),
  );
}

/** An instrument that nobody hears doesn't hold an export up. */
export const heardSamplers = (routings: readonly EngineTrackRouting[], notesByTrack: NotesByTrack) =>
  routings.filter((routing) => isSamplerRouting(routing) && notesByTrack[routing.trackId]?.length);
