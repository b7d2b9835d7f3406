/*
 * Lays out the menu for new tracks, the export menu and one line for the outcome of imports.
 * Whether the first menu is open is state held here, because the export menu needs it too: it is
 * suppressed meanwhile, and closes the other when it opens.
 */
import "./commands.css";
import { memo, useState } from "react";
import { ExportMenu } from "../../media/export/ExportMenu.tsx";
import { NewTrackMenu } from "./NewTrackMenu.tsx";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

interface ArrangementToolbarProps {
  readonly actions: NewTrackActions;
}

/** Above the track list: what comes into the project, and what leaves it. */
export const ArrangementToolbar = memo(function ArrangementToolbar({ actions }: ArrangementToolbarProps) {
  const [isNewTrackMenuOpen, setNewTrackMenuOpen] = useState(false);
  return (
    <div className="arrangement-toolbar">
      <NewTrackMenu actions={actions} isOpen={isNewTrackMenuOpen} onOpenChange={setNewTrackMenuOpen} />
      <span className="grow" />
      <ExportMenu isSuppressed={isNewTrackMenuOpen} onOpen={() => setNewTrackMenuOpen(false)} />
      <ImportMessage actions={actions} />
    </div>
  );
});

function ImportMessage({ actions }: Pick<ArrangementToolbarProps, "actions">) {
  // An audio import error comes before an upload error, and the warning shows only when there is
  // no error to report.
  const error = actions.audioImportError ?? actions.uploadError;
  if (error) {
    return (
      <p className="arrangement-message error" role="alert">
        {error}
      </p>
    );
  }
  return (
    actions.audioImportWarning && (
      <p className="arrangement-message" role="status">
        {actions.audioImportWarning}
      </p>
    )
  );
}
