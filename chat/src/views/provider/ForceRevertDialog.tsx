import "./dialogs.css";
import type { RevertedEntity } from "@corvane/agent";
import { getProjectView } from "@corvane/page/project/read";
import {
  Button,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "@corvane/page/ui";
import { useId, useState } from "react";
import { RememberBox } from "./RememberBox.tsx";

interface ForceRevertDialogProps {
  readonly entities: readonly RevertedEntity[];
  onCancel(): void;
  onForce(remember: boolean): void;
}

/** Asks before a revert overwrites what the user has changed since. */
export function ForceRevertDialog({ entities, onCancel, onForce }: ForceRevertDialogProps) {
  const [titleId, descriptionId] = [useId(), useId()];
  const [remember, setRemember] = useState(false);
  return (
    <Modal open onClose={onCancel} zIndex="overlay" aria-labelledby={titleId} aria-describedby={descriptionId}>
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title="Force revert?"
            titleId={titleId}
            description={
              <span id={descriptionId}>
                Later edits to these affected entities will be overwritten. Unrelated project changes are preserved.
              </span>
            }
          />
          <ModalBody>
            <ul className="affected-entities">
              {entities.map(({ entityType, entityId }) => (
                <li key={`${entityType}:${entityId}`}>{describeEntity({ entityType, entityId })}</li>
              ))}
            </ul>
          </ModalBody>
          <ModalFooter>
            <RememberBox label="Don't ask again" checked={remember} onChange={setRemember} />
            <Button variant="ghost" autoFocus onClick={onCancel}>
              Cancel
            </Button>
            <Button variant="destructive" onClick={() => onForce(remember)}>
              Force revert
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

function describeEntity({ entityType, entityId }: RevertedEntity): string {
  const { tracks, clips, automationLanes } = getProjectView();
  const nameOfTrack = (id: string | null | undefined) => (id ? tracks.get(id)?.name : "the master");
  switch (entityType) {
    case "track":
      return `Track ${nameOfTrack(entityId) ?? "that was deleted"}`;
    case "clip":
      return `Clip ${clips.get(entityId)?.name ?? "that was deleted"}`;
    case "automation_lane": {
      const lane = automationLanes.get(entityId);
      return lane ? `Automation of ${nameOfTrack(lane.trackId) ?? "a track"}` : "Automation that was deleted";
    }
    case "project":
      return "Project settings";
  }
}
