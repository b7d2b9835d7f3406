import { buildClearSpanOps, type ClipRecord, firstAvailableDisplayName, type TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { lengthForScript } from "../../read/notes/clipLength.ts";
import { getActiveMeter, getProjectTimeSignature } from "../../read/notes/viewMeter.ts";
import { submitClipCreate } from "../commands/clipCommands.ts";
import { onProjectAdoption } from "./adoptionSummary.ts";
import { withoutLegacySixEight } from "./legacySixEight.ts";

/**
 * An older project may have notes on a track itself, from its beginning on. They become the track's first clip as soon as
 * they arrive, before anybody can edit them: from then on they are notes like all others. Clips without anything in them
 * make room: they only hide these notes, which would be gone with the first one that is written.
 */
export function startOwnNotesMigration(): () => void {
  return onProjectAdoption(({ projectId, source }) => {
    if (source === "intent" || tracksWithOwnNotes(projectId).length === 0) return;
    // The clips arrive by the same way: this adoption has to be over first.
    queueMicrotask(() => {
      for (const track of tracksWithOwnNotes(projectId)) {
        giveFirstClip(projectId, track).catch((error) =>
          pageLogger.error("[projectClient] the notes of a track itself got no clip", error),
        );
      }
    });
  });
}

function tracksWithOwnNotes(openProjectId: string): TrackRecord[] {
  const { projectId, entities, lists } = getAppView();
  if (projectId !== openProjectId) return [];
  const tracks = (lists.tracksByProject.get(projectId) ?? []).flatMap((id) => entities.tracks.get(id) ?? []);
  return tracks.filter(({ id, ravoscript }) => lengthOf(ravoscript) > 0 && clipsOn(id).every(isEmpty));
}

function clipsOn(trackId: string): ClipRecord[] {
  const { entities, lists } = getAppView();
  return (lists.clipsByTrack.get(trackId) ?? []).flatMap((id) => entities.clips.get(id) ?? []);
}

const isEmpty = ({ ravoscript, provisionalRavoscript, asset }: ClipRecord): boolean =>
  !asset && ravoscript.trim() === "" && !provisionalRavoscript;

/** Nothing for a text without notes. */
const lengthOf = (ravoscript: string) => lengthForScript(ravoscript, 0, getActiveMeter(getAppView()));

/** The clips that this page has asked for already. */
const askedFor = new Set<string>();

async function giveFirstClip(projectId: string, { id: trackId, ravoscript: ownText }: TrackRecord): Promise<void> {
  const id = firstClipId(trackId);
  // Rewritten only afterwards, the notes would reach beyond the clip.
  const ravoscript = withoutLegacySixEight(ownText, getProjectTimeSignature(getAppView(), projectId));
  const place = { startBeat: 0, lengthBeats: lengthOf(ravoscript), contentOffsetBeats: 0 };
  const hiding = clipsOn(trackId);
  const name = firstAvailableDisplayName(
    "Clip",
    hiding.map((clip) => clip.name),
  );
  const clip = { id, trackId, name, ravoscript, ...place };
  const { tempo } = getAppView().activeCompositionSettings;
  const makeRoom = buildClearSpanOps(hiding, clip, {
    tempo,
    normalize: (text) => text,
    createClipId: () => crypto.randomUUID(),
  });
  // Given up with other work that waited here, a request is never carried out again.
  const requestKey = askedFor.has(id) ? crypto.randomUUID() : id;
  askedFor.add(id);
  const outcome = await submitClipCreate(projectId, clip, { requestKey }, makeRoom);
  if (outcome.status === "accepted") return;
  pageLogger.warn("[projectClient] the notes of a track itself got no clip", outcome.status);
}

/** Every device makes the same clip by the same request, so that whoever is second has made it already. */
function firstClipId(trackId: string): string {
  const place = "xxxxxxxx-xxxx-".length;
  const digit = Number.parseInt(trackId[place]!, 16) ^ 0b1100;
  return trackId.slice(0, place) + digit.toString(16) + trackId.slice(place + 1);
}
