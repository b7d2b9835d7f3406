/*
 * Fills the arrangement area while there are no tracks to show. An empty project id selects the
 * message with a button that dispatches `project.new`; otherwise the buttons call the actions
 * handed in as props. The audio and MIDI flags each disable and relabel only their own button, so
 * one kind of import can be started while the other runs.
 */
import { dispatchCommand } from "@corvane/page/keyboard";
import { sessionStore } from "@corvane/page/session";
import { Button, DetailEmptyState } from "@corvane/page/ui";
import type { FileDropZoneProps } from "../../media/index.ts";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

interface ArrangementEmptyStateProps {
  readonly actions: NewTrackActions;
  readonly dropZone: FileDropZoneProps;
}

/** For a project without tracks, and where no project is open. */
export function ArrangementEmptyState({ actions, dropZone }: ArrangementEmptyStateProps) {
  const hasProject = sessionStore.use.projectId() !== "";
  // The drop zone props sit on the wrapper, outside the choice between the two messages, so the
  // same handlers stay attached when a project opens or closes.
  return (
    <div className="arrangement-start" {...dropZone}>
      {hasProject ? <NoTracks actions={actions} /> : <NoProject />}
    </div>
  );
}

const NoTracks = ({ actions }: Pick<ArrangementEmptyStateProps, "actions">) => (
  <DetailEmptyState
    testId="arrangement-empty-state"
    title="Start arranging"
    description="Add a track, or bring in MIDI or audio. You can also drop files here."
    action={
      <div className="actions">
        <Button onClick={actions.createMidiTrack}>New track</Button>
        <Button variant="ghost" disabled={actions.isUploading} onClick={() => void actions.importMidi()}>
          {actions.isUploading ? "Importing MIDI…" : "Import MIDI"}
        </Button>
        <Button variant="ghost" disabled={actions.isAudioImporting} onClick={actions.importAudio}>
          {actions.isAudioImporting ? "Importing audio…" : "Import audio"}
        </Button>
      </div>
    }
  />
);

const NoProject = () => (
  <DetailEmptyState
    testId="arrangement-no-project"
    title="No project open"
    description="Make a new project, or open one from the sidebar."
    action={<Button onClick={() => void dispatchCommand("project.new")}>New project</Button>}
  />
);
