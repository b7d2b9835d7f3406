import { compositionStore, selectionStore, shellStore } from "@corvane/page/appState";
import { postHistoryNotice } from "@corvane/page/project/core";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { useTrack, useTrackClipIds } from "@corvane/page/project/read";
import { isAudioTrack } from "@corvane/project-ops";
import { AudioClipEditorHeader, type AudioEditMode, useAudioClipEditorHeader } from "../../arrangement/index.ts";
import {
  PianoRollToolbar,
  type PianoRollToolbarData,
  scopeToRedo,
  usePianoRollToolbarState,
} from "../../pianoRoll/index.ts";
import { whyUndoWaits } from "../../recording/index.ts";
import { DetailTitleRow } from "./DetailTitleRow.tsx";

interface DetailHeaderProps {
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
      {/* One for all views: who switches between them goes on from there with the keys. */}
      <DetailTitleRow />
      {track &&
        hasClipEditor &&
        (isAudioTrack(track) ? <AudioTools {...props} /> : <NoteTools trackId={track.id} data={props.toolbarData} />)}
    </header>
  );
}

function AudioTools({ onUndo, onRedo, audioEditMode, onAudioEditModeChange }: DetailHeaderProps) {
  const header = useAudioClipEditorHeader(onUndo, onRedo, audioEditMode, onAudioEditModeChange);
  return <AudioClipEditorHeader {...header} />;
}

interface NoteToolsProps {
  readonly trackId: string;
  readonly data: PianoRollToolbarData | null;
}

/** Until one of several clips is chosen, there is nothing for them to work on. */
function NoteTools({ trackId, data }: NoteToolsProps) {
  const state = usePianoRollToolbarState(inShownNotes(undoLastChange), inShownNotes(redoLastChange));
  const isWholeTrack = compositionStore(isWholeTrackShown);
  const hasClip = selectionStore.use.activeClipId() !== null;
  const hasClips = useTrackClipIds(trackId).length > 0;
  return <PianoRollToolbar {...state} data={data} isHidden={hasClips && !hasClip && !isWholeTrack} />;
}

const isWholeTrackShown = ({ activeCompositionSettings }: ReturnType<typeof compositionStore.getState>): boolean =>
  activeCompositionSettings.pianoRollDisplayMode === "track";

/** Takes back only what was done to the notes that the piano roll shows. A step that fails says so itself. */
const inShownNotes = (step: typeof undoLastChange) => () => {
  const { trackId, activeClipId } = selectionStore.getState();
  if (!trackId) return;
  const reason = step === undoLastChange ? whyUndoWaits() : null;
  if (reason) return postHistoryNotice({ type: "info", message: reason });
  const clipId = isWholeTrackShown(compositionStore.getState()) ? null : activeClipId;
  const scope = step === redoLastChange && !activeClipId ? scopeToRedo(trackId) : { trackId, clipId };
  step(scope).catch(() => {});
};
