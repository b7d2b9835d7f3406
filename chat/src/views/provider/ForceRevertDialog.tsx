/*
 * Lists by name what a forced revert would touch and hands the user's answer to one of two
 * callbacks; it reverts nothing itself. On each render the entities are filtered into groups, and
 * a group that isn't empty gets its own section in the body. The sizes of the groups also pick the
 * sentence under the title and decide whether the remember box is offered. A row takes its text
 * from the names that the entity carries or from the current project view, with a general phrase
 * where neither knows it.
 */
import "./dialogs.css";
import type { RevertedEntity } from "@corvane/agent";
import { beatsToBarBeatParts } from "@corvane/midi-shared";
import { getAppView } from "@corvane/page/appState";
import { isOverwritten } from "@corvane/page/project/edit";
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
  /**
   * `remember` is the state of the box at the moment of the click.
   */
  onForce(remember: boolean): void;
}

/** Asks before a revert overwrites what the user has changed since. */
export function ForceRevertDialog({ entities, onCancel, onForce }: ForceRevertDialogProps) {
  const [titleId, descriptionId] = [useId(), useId()];
  // The box that changes this is rendered only while `recorded` is empty, so a revert that deletes
  // recordings passes false unless the box was ticked before.
  const [remember, setRemember] = useState(false);
  // The groups may overlap: an entity that is recorded and also goes with its track is listed
  // under both headings.
  const deleted = entities.filter(({ deletedName }) => deletedName !== undefined);
  const returning = entities.filter(({ returningName }) => returningName !== undefined);
  const going = entities.filter(({ goesWithTrack }) => goesWithTrack);
  const recorded = entities.filter(({ isRecorded }) => isRecorded);
  const overwritten = entities.filter(isOverwritten);
  // Overwriting comes first: with two overwritten entities and a recorded one, this speaks of
  // later edits, and only the section in the body tells of the recording.
  function describe(): string {
    if (overwritten.length > 0) {
      return "Later edits to these affected entities will be overwritten. Unrelated project changes are preserved.";
    }
    return recorded.length > 0
      ? "These changes include what you have recorded."
      : "What these changes were made to has been deleted since.";
  }
  // Closing the modal, clicking the backdrop and the Cancel button all end in `onCancel`. Cancel
  // has the focus at the start, so that a hasty Enter doesn't force the revert.
  return (
    <Modal open onClose={onCancel} zIndex="overlay" aria-labelledby={titleId} aria-describedby={descriptionId}>
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader
            title="Force revert?"
            titleId={titleId}
            description={<span id={descriptionId}>{describe()}</span>}
          />
          <ModalBody>
            {overwritten.length > 0 && <Entities entities={overwritten} />}
            {recorded.length > 0 && (
              <>
                <p className="deleted-entities">What you recorded in these clips is deleted:</p>
                <Entities entities={recorded} />
              </>
            )}
            {going.length > 0 && (
              <>
                <p className="deleted-entities">These were put on tracks that go, and are deleted with them:</p>
                <Entities entities={going} />
              </>
            )}
            {deleted.length > 0 && (
              <>
                <p className="deleted-entities">These were deleted since, and stay deleted:</p>
                <Entities entities={deleted} />
              </>
            )}
            {returning.length > 0 && (
              <>
                <p className="deleted-entities">These were deleted, and come back:</p>
                <Entities entities={returning} />
              </>
            )}
          </ModalBody>
          <ModalFooter>
            {recorded.length === 0 && <RememberBox label="Don't ask again" checked={remember} onChange={setRemember} />}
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

/**
 * The key joins type and ID, so a track and a clip with equal IDs remain separate rows; within one
 * list the pair has to be unique.
 */
function Entities({ entities }: Pick<ForceRevertDialogProps, "entities">) {
  return (
    <ul className="affected-entities">
      {entities.map((entity) => (
        <li key={`${entity.entityType}:${entity.entityId}`}>{describeEntity(entity)}</li>
      ))}
    </ul>
  );
}

function describeEntity({ entityType, entityId, deletedName, returningName }: RevertedEntity): string {
  const { tracks, clips, automationLanes } = getProjectView();
  // No ID means the master, while an ID that isn't in the map gives undefined, so that each caller
  // can add its own fallback, such as "a track".
  const nameOfTrack = (id: string | null | undefined) => (id ? tracks.get(id)?.name : "the master");
  const formerName = deletedName ?? returningName;
  switch (entityType) {
    case "track":
      return `Track ${formerName ?? nameOfTrack(entityId) ?? "that was deleted"}`;
    case "clip": {
      const clip = clips.get(entityId);
      // A former name wins even if the clip is in the project. Everything below needs the record,
      // for its start and its track.
      if (formerName !== undefined || !clip) return `Clip ${formerName ?? "that was deleted"}`;
      // Copies are called the same.
      const { bar } = beatsToBarBeatParts(clip.startBeat, getAppView().activeCompositionSettings.timeSignature);
      return `Clip ${clip.name} on ${nameOfTrack(clip.trackId) ?? "a track"}, bar ${bar}`;
    }
    case "automation_lane": {
      // A returning lane is listed without its track, before the map is even asked.
      if (returningName !== undefined) return "Automation";
      const lane = automationLanes.get(entityId);
      return lane ? `Automation of ${nameOfTrack(lane.trackId) ?? "a track"}` : "Automation that was deleted";
    }
    // There is no default case: under strict null checks, a new entity type fails to compile until
    // it gets its own text here.
    case "project":
      return "Project settings";
  }
}
