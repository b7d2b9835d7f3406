/*
 * Lets the tempo be typed, stepped with the arrow keys or dragged. Typed and stepped values stay
 * in the field as text and are saved when it loses focus; Enter and Escape both work by taking the
 * focus away. A drag stages drafts while the pointer moves, then commits or discards them at its
 * end. Both ways of saving pass through one function that tells what the change means for
 * recordings, once it is known to be saved. Refs carry what the blur handler must know in the same
 * instant, before React draws again.
 */
import { clampTempoBpm } from "@corvane/page/api";
import { getAppView } from "@corvane/page/appState";
import {
  commitProjectSettingDraft,
  discardProjectSettingDraft,
  stageProjectSettingDraft,
  tellIfUnsaved,
} from "@corvane/page/project/core";
import { endedCrossfadesNotice, projectSettingsUpdater, recordingsNotice } from "@corvane/page/project/read";
import { type BeginGesture, useGesture, usePlatformAdapter, useSelectOnEntry } from "@corvane/page/ui";
import { type KeyboardEvent, useRef, useState } from "react";
import { draggedTempo, hasFraction, readTypedTempo } from "./compositionTexts.ts";

/**
 * Up to and including this distance a press remains a click, and the field can be typed in.
 */
const DRAG_DISTANCE_PX = 5;
const KEY_STEPS: Readonly<Record<string, number>> = { ArrowUp: 1, ArrowDown: -1 };

/** A number to type in, or to drag up and down. */
export function TempoField({ projectId, tempo }: { readonly projectId: string; readonly tempo: number }) {
  const { notify } = usePlatformAdapter();
  const field = useRef<HTMLInputElement>(null);
  /** Null while nothing is being typed. An undo that changes the tempo meanwhile leaves it. */
  const [typedText, setTypedText] = useState<string | null>(null);
  const text = typedText ?? String(tempo);
  const [isDragging, setDragging] = useState(false);
  /** Known at once, since the field is left while the drag begins. */
  const hasDrag = useRef(false);
  const entry = useSelectOnEntry();

  /** Told once: whoever tries several tempos knows it then. */
  const hasToldOfRecordings = useRef(false);
  // The first value of change is the view from before the tempo changed. Ended crossfades are told
  // after every saved change, while the recordings notice comes once for as long as the field is
  // mounted.
  async function tellOfRecordings(isSaved: Promise<boolean>, ...change: Parameters<typeof recordingsNotice>) {
    if (!(await isSaved)) return;
    for (const notice of endedCrossfadesNotice(change[0], getAppView())) notify("info", notice);
    if (hasToldOfRecordings.current) return;
    for (const notice of recordingsNotice(...change)) {
      hasToldOfRecordings.current = true;
      notify("info", notice);
    }
  }

  const beginDrag: BeginGesture = ({ button, clientY: startY }) => {
    if (button !== 0 || !projectId) return undefined;
    let hasBegun = false;
    let dragged = tempo;
    // Taken before any draft is staged, so the notices can compare with the state before the drag.
    const before = getAppView();
    function finish(end: () => void) {
      // A press that never became a drag has staged nothing, so there is nothing to commit or
      // discard.
      if (!hasBegun) return;
      hasDrag.current = false;
      delete document.documentElement.dataset.tempoDrag;
      setDragging(false);
      end();
    }
    return {
      move({ clientY }) {
        if (!hasBegun && Math.abs(clientY - startY) <= DRAG_DISTANCE_PX) return;
        if (!hasBegun) {
          hasBegun = true;
          // Must be set before the blur below, which runs saveTypedTempo. That then clears the
          // typed text and saves nothing.
          hasDrag.current = true;
          field.current?.blur();
          document.documentElement.dataset.tempoDrag = "";
          setDragging(true);
        }
        // Counted from the tempo and the pointer's place at the press, not from the last move, so
        // rounding doesn't add up. From 120, a pointer that went from 300 up to 260 gives 40
        // pixels and thus 140.
        dragged = draggedTempo(tempo, startY - clientY);
        // The transport follows the project's tempo, this one too.
        stageProjectSettingDraft(projectId, "tempo", { tempo: dragged });
      },
      end: () => finish(() => void tellOfRecordings(saveDraggedTempo(projectId), before, dragged)),
      cancel: () => finish(() => discardProjectSettingDraft(projectId, "tempo")),
    };
  };
  const onPointerDown = useGesture(beginDrag);

  // Escape sets this just around its blur, which calls saveTypedTempo at once; the text is dropped
  // without saving.
  const isTakenBack = useRef(false);
  function saveTypedTempo() {
    setTypedText(null);
    if (hasDrag.current || isTakenBack.current) return;
    const typed = readTypedTempo(text, tempo);
    // Comes before the check for a change: 128.9 typed at a tempo of 128 saves nothing, but the
    // user still learns why the field says 128.
    if (hasFraction(text)) notify("info", `Tempos are whole numbers: this one is ${typed} BPM now.`);
    if (typed === tempo || !projectId) return;
    const before = getAppView();
    void tellOfRecordings(projectSettingsUpdater(projectId).queueTempoUpdate(typed), before, typed);
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (event.key === "Enter") event.currentTarget.blur();
    if (event.key === "Escape") {
      isTakenBack.current = true;
      event.currentTarget.blur();
      isTakenBack.current = false;
    }
    // Undefined for keys other than the two arrows, which then keep their usual effect.
    const step = KEY_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    // As if it were typed: an undo takes that back, and not what was done before.
    event.currentTarget.select();
    // Steps from the text in the field, not from the saved tempo: after typing 130, ArrowUp gives
    // 131. The insertion raises an input event, so onChange takes it up like typing, and nothing
    // is saved until the field is left.
    document.execCommand("insertText", false, String(clampTempoBpm(readTypedTempo(text, tempo) + step)));
    // Digits that are typed next are another tempo, as when the field was entered.
    event.currentTarget.select();
  }

  return (
    <label
      className="comp comp-tempo"
      title={isDragging ? "Drag up/down to adjust BPM" : "BPM - Click and drag to adjust"}
      onPointerDown={onPointerDown}
    >
      <input
        ref={field}
        type="text"
        inputMode="numeric"
        aria-label="Tempo in BPM"
        className="num"
        value={text}
        disabled={!projectId}
        {...entry}
        onChange={(event) => setTypedText(event.target.value)}
        onBlur={saveTypedTempo}
        onKeyDown={onKeyDown}
      />
      <span className="comp-word">BPM</span>
    </label>
  );
}

/**
 * The history entry is written here at the end, not for the drafts on the way. The boolean tells
 * tellOfRecordings whether the tempo was saved.
 */
const saveDraggedTempo = (projectId: string): Promise<boolean> =>
  tellIfUnsaved(commitProjectSettingDraft(projectId, "tempo", { history: { label: "project" } }));
