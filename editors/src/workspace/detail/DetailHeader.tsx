import { compositionStore, selectionStore, shellStore } from "@corvane/page/appState";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { useTrack } from "@corvane/page/project/read";
import { isAudioTrack } from "@corvane/project-ops";
import { AudioClipEditorHeader, type AudioEditMode, useAudioClipEditorHeader } from "../../arrangement/index.ts";
import { PianoRollToolbar, type PianoRollToolbarData, usePianoRollToolbarState } from "../../pianoRoll/index.ts";
import { DetailTitleRow } from "./DetailTitleRow.tsx";

export interface DetailHeaderProps {
  readonly onUndo: () => unknown;
  readonly onRedo: () => unknown;
  readonly audioEditMode: AudioEditMode;
  readonly onAudioEditModeChange: (mode: AudioEditMode) => void;
  readonly toolbarData: PianoRollToolbarData | null;
}

/** The title, and below it the tools of the clip's editor while that is shown. */
export function DetailHeader(props: DetailHeaderProps) {
  const track = useTrack(selectionStore.use.trackId());
  const hasClipEditor = shellStore(({ clipViewVisible, mixViewVisible }) => clipViewVisible && !mixViewVisible);
  return (
    <header className="detail-header">
      {track && hasClipEditor ? (
        isAudioTrack(track) ? (
          <AudioTools {...props} />
        ) : (
          <>
            <DetailTitleRow />
            <NoteTools data={props.toolbarData} />
          </>
        )
      ) : (
        <DetailTitleRow />
      )}
    </header>
  );
}

function AudioTools({ onUndo, onRedo, audioEditMode, onAudioEditModeChange }: DetailHeaderProps) {
  const header = useAudioClipEditorHeader(onUndo, onRedo, audioEditMode, onAudioEditModeChange);
  return <AudioClipEditorHeader {...header} leadingControls={<DetailTitleRow />} />;
}

function NoteTools({ data }: { readonly data: PianoRollToolbarData | null }) {
  const state = usePianoRollToolbarState(inShownNotes(undoLastChange), inShownNotes(redoLastChange));
  return <PianoRollToolbar {...state} data={data} />;
}

/** Takes back only what was done to the notes that the piano roll shows. A step that fails says so itself. */
const inShownNotes = (step: typeof undoLastChange) => () => {
  const { trackId, activeClipId } = selectionStore.getState();
  if (!trackId) return;
  const isWholeTrack = compositionStore.getState().activeCompositionSettings.pianoRollDisplayMode === "track";
  step({ trackId, clipId: isWholeTrack ? null : activeClipId }).catch(() => {});
};
