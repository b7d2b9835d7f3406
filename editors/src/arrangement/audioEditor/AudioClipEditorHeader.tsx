/*
 * Draws the audio editor's toolbar and supplies its props. The component holds no state:
 * useAudioClipEditorHeader gathers the layout, the history and the active clip into exactly the
 * props it takes. The edit mode belongs to the caller, which passes it through the hook together
 * with its setter.
 */
import "./audioEditor.css";
import { selectionStore } from "@corvane/page/appState";
import { useHistoryAvailability } from "@corvane/page/project/core";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { useClip } from "@corvane/page/project/read";
import { Button, formatCommandTitle, IconButton, SegmentedControl } from "@corvane/page/ui";
import { usePianoRollLayout } from "../../pianoRoll/model/layout/usePianoRollLayout.ts";

/** "trim" moves an end of what the clip plays, "slip" slides all of it through the file. */
export type AudioEditMode = "trim" | "slip";

/**
 * Also the return type of useAudioClipEditorHeader, so a field added here has to be supplied
 * there.
 */
interface AudioClipEditorHeaderProps {
  readonly editMode: AudioEditMode;
  /**
   * Disables just the trim/slip switch; the inspector toggle and the history buttons don't depend
   * on it.
   */
  readonly canEditAudio: boolean;
  readonly onEditModeChange: (mode: AudioEditMode) => void;
  readonly isInspectorVisible: boolean;
  readonly onToggleInspector: () => void;
  readonly onUndo: () => void;
  readonly onRedo: () => void;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
}

/**
 * The "as const" keeps the values as the literals "trim" and "slip", which match AudioEditMode;
 * without it they would widen to string.
 */
const EDIT_MODES = [
  {
    value: "trim",
    label: (
      <span role="img" aria-label="Select and trim audio" title="Select and trim source edges">
        Select/Trim
      </span>
    ),
  },
  {
    value: "slip",
    label: (
      <span role="img" aria-label="Slip audio source" title="Slide the source window without moving the clip">
        Slip
      </span>
    ),
  },
] as const;

export function AudioClipEditorHeader(props: AudioClipEditorHeaderProps) {
  const { isInspectorVisible, canEditAudio } = props;
  // Names what the next click does, not the present state: a visible inspector gives "Hide audio
  // clip inspector". It serves as both tooltip and accessible name, while aria-pressed carries the
  // state.
  const inspectorTitle = `${isInspectorVisible ? "Hide" : "Show"} audio clip inspector`;
  return (
    <div className="audio-editor-tools">
      <SegmentedControl
        label="Audio clip edit mode"
        value={props.editMode}
        options={EDIT_MODES}
        disabled={!canEditAudio}
        onChange={props.onEditModeChange}
      />
      <span className="grow" />
      <Button
        variant="ghost"
        size="toolbar"
        icon="sliders-horizontal"
        aria-pressed={isInspectorVisible}
        aria-label={inspectorTitle}
        title={inspectorTitle}
        onClick={props.onToggleInspector}
      >
        Inspector
      </Button>
      <i className="vline" />
      <span title="Undo and redo edits">
        <IconButton
          icon="undo-2"
          size="toolbar"
          label="Undo"
          title={formatCommandTitle("edit.undo")}
          disabled={!props.canUndo}
          onClick={props.onUndo}
        />
        <IconButton
          icon="redo-2"
          size="toolbar"
          label="Redo"
          title={formatCommandTitle("edit.redo")}
          disabled={!props.canRedo}
          onClick={props.onRedo}
        />
      </span>
    </div>
  );
}

/**
 * The result is unknown so that a host may pass a plain function or an async one. Undefined
 * selects the project's own undo or redo.
 */
type HistoryAction = (() => unknown) | undefined;

/** What the header shows of the project. Without actions of the host's, it undoes and redoes whatever was done last. */
export function useAudioClipEditorHeader(
  undo: HistoryAction,
  redo: HistoryAction,
  editMode: AudioEditMode,
  onEditModeChange: (mode: AudioEditMode) => void,
): AudioClipEditorHeaderProps {
  // AudioClipEditor reads the same flag from this hook, which is how a toggle in the toolbar shows
  // or hides the inspector there.
  const { audioClipInspectorVisible, setAudioClipInspectorVisible } = usePianoRollLayout();
  // Both flags come from the project's history even when the host passes its own undo and redo.
  const { canUndo, canRedo } = useHistoryAvailability();
  const clip = useClip(selectionStore.use.activeClipId());
  // A step that fails says so itself.
  const run = (action: () => unknown) => () => {
    // Promise.resolve lets plain results and promises take the same path. The empty catch keeps a
    // rejection from being reported as unhandled.
    Promise.resolve(action()).catch(() => {});
  };
  return {
    editMode,
    canEditAudio: Boolean(clip?.asset && clip.audioState),
    onEditModeChange,
    isInspectorVisible: audioClipInspectorVisible,
    // Flips the visibility this render has seen, so the function has to come from the current
    // render.
    onToggleInspector: () => setAudioClipInspectorVisible(!audioClipInspectorVisible),
    onUndo: run(undo ?? (() => undoLastChange())),
    onRedo: run(redo ?? (() => redoLastChange())),
    canUndo,
    canRedo,
  };
}
