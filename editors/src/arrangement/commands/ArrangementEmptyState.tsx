import { Button, DetailEmptyState } from "@corvane/page/ui";
import type { FileDropZoneProps } from "../../media/index.ts";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

interface ArrangementEmptyStateProps {
  readonly actions: NewTrackActions;
  readonly dropZone: FileDropZoneProps;
}

/** For a project without tracks. */
export function ArrangementEmptyState({ actions, dropZone }: ArrangementEmptyStateProps) {
  const { isUploading, isAudioImporting } = actions;
  return (
    <div className="arrangement-start" {...dropZone}>
      <DetailEmptyState
        testId="arrangement-empty-state"
        title="Start arranging"
        description="Add a track, or bring in MIDI or audio. You can also drop files here."
        action={
          <div className="actions">
            <Button onClick={actions.createMidiTrack}>New track</Button>
            <Button variant="ghost" disabled={isUploading} onClick={() => void actions.importMidi()}>
              {isUploading ? "Importing MIDI…" : "Import MIDI"}
            </Button>
            <Button variant="ghost" disabled={isAudioImporting} onClick={actions.importAudio}>
              {isAudioImporting ? "Importing audio…" : "Import audio"}
            </Button>
          </div>
        }
      />
    </div>
  );
}
