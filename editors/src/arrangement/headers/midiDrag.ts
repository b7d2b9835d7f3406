/*
 * Lets a track be dragged out of the studio as a MIDI file. A press is first judged by what lies
 * under it. When the drag starts, the notes are turned into bytes, stored through the desktop
 * bridge and offered to the drop target by path and URL. All of this happens inside the drag
 * event, because its data can be set only then, which is why the bridge call is a synchronous one.
 */
import { getAppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import {
  getActiveTimeSignature,
  notesToMidiFile,
  sanitizeFileBaseName,
  trackDeviceKind,
  trackProjectedNotes,
} from "@corvane/page/project/read";
import { trackColorHex } from "@corvane/page/theme";
import { ICON_SHAPES } from "@corvane/page/ui";
import type { TrackRecord } from "@corvane/project-ops";
import type { DragEvent, PointerEvent } from "react";

/**
 * The track's name is a button too, but is let through, so a track can be taken by its name.
 */
const NOT_DRAGGABLE =
  "[data-no-drag], input, button:not(.track-name), select, textarea, a, [role=button], [contenteditable]";

/** A press on a control moves that control and not the track. */
export const mayBeginTrackDrag = ({ button, target }: Pick<PointerEvent, "button" | "target">): boolean =>
  button === 0 && !(target as Element).closest(NOT_DRAGGABLE);

/** Drags the track's notes out of the studio as a file. Without one there is no drag: a drop would leave an empty file. */
export function beginTrackMidiDrag(track: TrackRecord, event: DragEvent): void {
  const file = storeTrackMidi(track);
  if (!file) {
    event.preventDefault();
    return;
  }
  const { dataTransfer } = event;
  const url = fileUrlOf(file.path);
  dataTransfer.effectAllowed = "copy";
  // The same file in three forms, for targets that read different ones. This one is Chromium's,
  // with type, name and URL parted by colons.
  dataTransfer.setData("DownloadURL", `audio/midi:${file.name}:${url}`);
  dataTransfer.setData("text/uri-list", `${url}\r\n`);
  dataTransfer.setData("text/plain", `${file.path}\n`);
  showDraggedIcon(track, dataTransfer);
}

function storeTrackMidi(track: TrackRecord): { readonly name: string; readonly path: string } | null {
  // As it is shown: a drag can't wait for the store.
  const view = getAppView();
  const notes = trackProjectedNotes(view, track.id);
  if (notes.length === 0) {
    pageLogger.warn("[TrackItem] No notes to drag for track", track.id);
    return null;
  }
  const name = trackMidiFileName(track.name);
  // A tempo of 0 is passed as undefined, which leaves the choice to the file writer.
  const bytes = notesToMidiFile(notes, view.activeCompositionSettings.tempo || undefined, {
    name: track.name,
    timeSignature: getActiveTimeSignature(view),
    percussion: trackDeviceKind(track) === "drums",
  });
  // Without a bridge the answer is undefined, which is logged and ends the drag like a failed
  // save.
  const stored = desktopBridge()?.dragMidiFileSync(name, bytes);
  if (stored?.success) return { name, path: stored.filePath };
  pageLogger.error("[TrackItem] Error dragging MIDI:", stored?.error);
  return null;
}

const trackMidiFileName = (trackName: string): string => `${sanitizeFileBaseName(trackName, "track")}.mid`;

/** Windows has drives and shares, and its own kind of slash. */
export function fileUrlOf(path: string): string {
  const isWindowsPath = /^([a-z]:[\\/]|\\\\)/i.test(path);
  const parts = path.split(isWindowsPath ? /[\\/]/ : "/").map(encodeURIComponent);
  if (!isWindowsPath) return `file://${parts.join("/")}`;
  const [drive, ...rest] = parts;
  return drive ? `file:///${[decodeURIComponent(drive), ...rest].join("/")}` : `file:${parts.join("/")}`;
}

const DRAGGED_ICON_SIZE = 24;

function showDraggedIcon(track: TrackRecord, dataTransfer: DataTransfer): void {
  try {
    const shape = ICON_SHAPES.music;
    const icon = document.createElement("div");
    // Outside the window but still rendered, as a hidden element would give no picture.
    icon.style.cssText = `position:fixed;top:-100px;left:0;width:${DRAGGED_ICON_SIZE}px;height:${DRAGGED_ICON_SIZE}px`;
    const color = trackColorHex(track.colorIndex ?? 0);
    icon.innerHTML = `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke="${color}" stroke-width="2"><path d="${shape}"/></svg>`;
    document.body.append(icon);
    dataTransfer.setDragImage(icon, DRAGGED_ICON_SIZE / 2, DRAGGED_ICON_SIZE / 2);
    // The browser takes the picture after this event.
    setTimeout(() => icon.remove());
  } catch (error) {
    pageLogger.debug("[TrackItem] The drag has no picture:", error);
  }
}
