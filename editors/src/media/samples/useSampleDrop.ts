/*
 * Judges a drag over an instrument's slot and sorts what is dropped there. While the drag goes on,
 * the state follows from a summary of the dragged files; the files themselves are read on the
 * drop. Audio then goes to onSamples together with the names of the rest, and without audio a
 * notice is given instead.
 */
import { type DragEvent, useState } from "react";
import { takeFileDrop } from "../drops/browserFileDrag.ts";
import {
  isImportDrag,
  readDroppedImportFiles,
  skippedFilesMessage,
  summarizeDraggedFiles,
} from "../drops/draggedFiles.ts";
import { pathForDroppedFile } from "../drops/droppedFilePaths.ts";
import type { FileDropZoneProps } from "../drops/useArrangementFileDrop.tsx";
import { useFileDragEnd } from "../drops/useFileDragEnd.ts";
import type { ImportFile } from "../import/importFiles.ts";
import { useImportNotifier } from "../import/useImportNotifier.ts";

export interface DroppedSamples {
  readonly files: readonly ImportFile[];
  /** The names of what a sample can't be made of. */
  readonly skipped: readonly string[];
}

interface SampleDropOptions {
  readonly onSamples: (dropped: DroppedSamples) => void;
  readonly enabled?: boolean;
}

export type SampleDropState = "idle" | "accept" | "reject";

/** Lets audio files be dropped on a slot of an instrument. */
export function useSampleDrop({ onSamples, enabled = true }: SampleDropOptions): {
  readonly state: SampleDropState;
  readonly dropProps: FileDropZoneProps;
} {
  const [state, setState] = useState<SampleDropState>("idle");
  const notify = useImportNotifier("sample drop");
  useFileDragEnd(() => setState("idle"));
  // Stands after the hooks, because React needs the same hooks in the same order on each render
  // and enabled may change in between.
  if (!enabled) return { state: "idle", dropProps: {} };

  const judge = (event: DragEvent<HTMLElement>) => {
    const { dataTransfer } = event;
    if (!isImportDrag(dataTransfer)) return;
    // Browsers allow a drop only where the drag events are cancelled. Drags of other things have
    // already returned and stay untouched.
    event.preventDefault();
    const files = summarizeDraggedFiles(dataTransfer);
    // An empty summary counts as welcome, since nothing speaks against the files yet. One audio
    // file is enough: a WAV dragged with a MIDI file is accepted.
    const isWelcome = files.length === 0 || files.some(({ kind }) => kind === "audio");
    // A drag that is refused ends without a drop, and nobody would say what can be done with the files.
    dataTransfer.dropEffect = "copy";
    setState(isWelcome ? "accept" : "reject");
  };
  return {
    state,
    dropProps: {
      onDragEnter: judge,
      onDragOver: judge,
      onDragLeave({ currentTarget, relatedTarget }) {
        // Moving onto a child also fires dragleave, which must not reset the state. When the
        // pointer leaves the window, relatedTarget is null and the state becomes idle.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setState("idle");
      },
      onDrop(event) {
        const { dataTransfer } = event;
        if (!isImportDrag(dataTransfer)) return;
        event.preventDefault();
        // Keeps a drop zone around the slot from handling the same drop.
        event.stopPropagation();
        takeFileDrop();
        const { sources, skipped } = readDroppedImportFiles(dataTransfer, pathForDroppedFile);
        const files = sources.filter(({ kind }) => kind === "audio");
        const midiNames = sources.filter(({ kind }) => kind === "midi").map(({ name }) => name);
        // With a.wav and b.mid dropped, onSamples gets a.wav as the file and b.mid among the
        // skipped names.
        if (files.length > 0) return onSamples({ files, skipped: [...midiNames, ...skipped] });
        const messages = [notesMessage(midiNames), skippedFilesMessage(skipped)].filter(Boolean);
        if (messages.length > 0) notify(messages.join(" "));
      },
    },
  };
}

function notesMessage({ length, 0: first }: readonly string[]): string | null {
  if (length === 0) return null;
  const [subject, them] = length > 1 ? [`${length} files hold`, "them"] : [`“${first}” holds`, "it"];
  return `${subject} notes and no sound. Drop ${them} on the tracks to import the notes.`;
}
