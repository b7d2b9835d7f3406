/*
 * Builds the track section of a context menu from the state at the moment of the call. One track
 * is settled first, the clicked one or else the focused one, and the items below "New" act on it
 * or are disabled without it. Creating, importing, duplicating, downloading, bouncing and deleting
 * are handed to the actions in the context, while renaming, colouring and resetting heights are
 * done from here.
 */
import { getAppView } from "@corvane/page/appState";
import { setTrackColor, updateTrack } from "@corvane/page/project/edit";
import { getSelectedTrackIds, listProjectTracks, resolveGestureTrackIds } from "@corvane/page/project/read";
import { TRACK_PALETTE_SIZE } from "@corvane/page/theme";
import { requestRename } from "@corvane/page/ui";
import type { ContextMenuItem, ContextMenuSection } from "@corvane/page/ui/menu/contextMenu";
import { checkDisplayNameAvailable, isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import type { TrackActions } from "../headers/trackActions.ts";
import { arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import type { Warn } from "../useWarning.ts";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

interface TracksMenuContext {
  /** Without one, the menu is about the focused track. */
  readonly clickedTrackId: string | undefined;
  readonly newTracks: Pick<
    NewTrackActions,
    "createMidiTrack" | "createAudioTrack" | "importMidi" | "importAudio" | "isAudioImporting"
  >;
  readonly actions: TrackActions;
  readonly warn: Warn;
}

/** The track list's part of the menu of a right-click. */
export function buildTracksMenuSections(context: TracksMenuContext): readonly ContextMenuSection[] {
  const { clickedTrackId, newTracks, actions, warn } = context;
  const { entities, trackId: focusedTrackId } = getAppView();
  const track = entities.tracks.get(clickedTrackId || focusedTrackId);
  const isImporting = newTracks.isAudioImporting;
  // Spread into an item, this gives both its disabled state and its handler, so that run is only
  // called with a track. The record is the one read when the menu was built.
  const onTrack = (run: (track: TrackRecord) => void) => ({
    disabled: !track,
    onSelect: () => track && run(track),
  });
  const items: ContextMenuItem[] = [
    {
      id: "tracks-new",
      label: "New",
      submenu: [
        { id: "tracks-new-midi", label: "New MIDI track", onSelect: newTracks.createMidiTrack },
        { id: "tracks-new-audio", label: "New audio track", onSelect: newTracks.createAudioTrack },
        { id: "tracks-import-midi", label: "Import MIDI", onSelect: () => void newTracks.importMidi() },
        {
          id: "tracks-import-audio",
          label: isImporting ? "Importing audio…" : "Import audio",
          disabled: isImporting,
          onSelect: newTracks.importAudio,
        },
      ],
    },
    {
      id: "tracks-rename",
      label: "Rename track",
      ...onTrack((renamed) => {
        renameTrack(renamed).catch((error) => warn(error, "Failed to rename track"));
      }),
    },
    {
      id: "tracks-duplicate",
      label: "Duplicate track",
      command: "edit.duplicate",
      ...onTrack(({ id }) => actions.duplicate(id)),
    },
    {
      id: "tracks-color",
      label: "Change color",
      disabled: !track,
      submenu: Array.from({ length: TRACK_PALETTE_SIZE }, (_, index) => ({
        id: `tracks-color-${index}`,
        label: `Color ${index + 1}`,
        swatchColor: `rgb(var(--track-${index}))`,
        ...onTrack(({ id }) => void setTrackColor(id, index)),
      })),
    },
    resetHeightItem(track),
    ...(track && isAudioTrack(track)
      ? []
      : [
          {
            id: "tracks-download-midi",
            label: "Download MIDI",
            ...onTrack(({ id, name }) => actions.downloadMidi(id, name)),
          },
        ]),
    { id: "tracks-bounce-wav", label: "Bounce track…", ...onTrack(({ id }) => actions.bounce(id)) },
    { id: "tracks-delete", label: "Delete track", danger: true, ...onTrack(({ id }) => actions.remove(id)) },
  ];
  return [{ id: "tracks", title: "Tracks", items }];
}

/**
 * The label and the disabled state come from the selection as the menu is built. The item is
 * enabled as soon as one of the tracks concerned has a height of its own stored; a height of 0
 * would count too, as only undefined means none.
 */
function resetHeightItem(track: TrackRecord | undefined): ContextMenuItem {
  const { projectId } = getAppView();
  const { arrangementLayoutByProject, resetArrangementTrackRowHeights } = arrangementLayoutStore.getState();
  const heights = arrangementLayoutByProject.get(projectId)?.arrangementTrackHeights ?? {};
  const selected = getSelectedTrackIds();
  // With A and B selected, a click on A concerns both, and a click on C concerns C alone.
  const trackIds = !track || selected.includes(track.id) ? selected : [track.id];
  return {
    id: "tracks-reset-height",
    label: track && trackIds.length > 1 ? "Reset track heights" : "Reset track height",
    disabled: !track || !projectId || !trackIds.some((id) => heights[id] !== undefined),
    // The ids are resolved again here instead of taken from trackIds, because
    // resolveGestureTrackIds may also change the selection, which mustn't happen just by building
    // the menu.
    onSelect: () => track && resetArrangementTrackRowHeights(projectId, resolveGestureTrackIds(track.id)),
  };
}

async function renameTrack(track: TrackRecord): Promise<void> {
  // The track's own name is left out, or confirming the dialog with the name unchanged would be
  // refused as a duplicate. The names are read once, before the dialog opens.
  const otherNames = listProjectTracks(getAppView())
    .filter(({ id }) => id !== track.id)
    .map(({ name }) => name);
  const name = await requestRename({
    title: "Rename track",
    label: "Track name",
    initialValue: track.name,
    validate: (wanted) =>
      checkDisplayNameAvailable(wanted, otherNames).ok ? null : `A track named "${wanted}" already exists.`,
  });
  // Null leaves the track as it is. A failed update rejects this promise, and the menu item turns
  // that into a warning.
  if (name !== null) await updateTrack(track.id, { name });
}
