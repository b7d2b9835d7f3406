/*
 * Shows the user a sync conflict and carries out the way out that they choose: keep the local
 * changes, take the cloud's version, or copy the work into a new project. The dialog gathers its
 * text from the conflict's context, the queue of unsent edits and what the hosted service says
 * about its copy, each arriving in its own time. One hook runs the chosen action and holds its
 * progress, its error, a refusal that can be overridden and a copy that waits to be opened. While
 * an action runs, the buttons are disabled or busy.
 */
import "./conflictDialog.css";
import type { ConflictContext } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { useEffect, useId, useState } from "react";
import { messageOf } from "../../log/messageOf.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { BareButton, Button } from "../../ui/Button.tsx";
import { Icon, Spinner } from "../../ui/Icon.tsx";
import {
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "../../ui/modal/Modal.tsx";
import { usePlatformAdapter } from "../../ui/platformAdapter.ts";
import type { OpQueueEntry } from "../core/store/opQueueEntry.ts";
import { getOpQueueStore } from "../core/store/opQueueStore.ts";
import { useWorkingGeneration } from "../read/selectors/appViewHooks.ts";
import { getProjectView } from "../read/selectors/projectView.ts";
import { describeCloudMissing } from "../sync/coordinator/cloudMissing.ts";
import { isCloudCopyLost, LOCAL_COPY_IS_NEWER } from "../sync/coordinator/newerLocalCopy.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";
import { describeChangedParts, type KnownParts, withoutMomentaryTempo } from "./conflictedWork.ts";
import {
  type ConflictCopy,
  type ConflictRecoveryEvents,
  copyConflictedProject,
  LocalWorkRefusedError,
  moveToConflictCopy,
  settleConflict,
} from "./conflictRecovery.ts";
import { missingSoundsText } from "./newProjects.ts";
import { CLOUD_SYNC_PAUSED } from "./syncStatus.ts";

interface SyncConflictRecoveryDialogProps extends ConflictRecoveryEvents {
  /** The open project's. */
  readonly context: ConflictContext;
}

type RecoveryAction = "keep-local" | "restore-cloud" | "duplicate-local";

/**
 * The dialog shows the options in this order, less those that the state of the two copies rules
 * out.
 */
const OPTIONS: readonly {
  readonly id: string;
  readonly action: RecoveryAction;
  readonly title: string;
  readonly description: string;
}[] = [
  {
    id: "conflict-keep-local",
    action: "keep-local",
    title: "Keep local changes",
    description: "Re-apply your local changes on top of the cloud version.",
  },
  {
    id: "conflict-restore-cloud",
    action: "restore-cloud",
    title: "Restore cloud version",
    description: "Discard your local changes and use the cloud version.",
  },
  {
    id: "conflict-duplicate",
    action: "duplicate-local",
    title: "Duplicate as new project",
    description: "Save your local changes as a new project and open it.",
  },
];

/** The ways out of a conflict with the hosted service. It stays until one has worked, or the user decides later. */
export function SyncConflictRecoveryDialog(props: SyncConflictRecoveryDialogProps) {
  const { context, onClose } = props;
  const titleId = useId();
  // Sync that is paused uses the same dialog with other wording: a fixed title and detail, and
  // what the cloud lacks instead of the reason.
  const isBlocked = context.syncBlocked !== undefined;
  const findings = useCloudFindings(context);
  const { running, error, copy, canForce, run, openCopy } = useConflictRecovery(props);
  // Normally three options are left. Two remain when the conflict's reason is that the local copy
  // is newer, and only the duplicate once the service's copy is found to be outdated or lost.
  const options = OPTIONS.filter(({ action }) => {
    if (findings.isLocalCopyNewer) return action === "duplicate-local";
    // Others have gone on from the service's older copy, on which this device's changes can't be put.
    return action !== "keep-local" || context.reason !== LOCAL_COPY_IS_NEWER;
  });
  const conflictText = conflictTextOf(context, useChangedParts(context, IN_CONFLICT));
  // Edits queued besides the conflicting ones. The user is warned of them only while restoring is
  // on offer and no copy has been made.
  const laterChanges = useChangedParts(context, BEHIND_CONFLICT);
  // Covers the conflicting edits as well, since applying with force may give up parts of either.
  const unsentChanges = useChangedParts(context, UNSENT);
  const cloudProject = cloudProjectText(context.project);
  return (
    <Modal open onClose={onClose} closeOnEscape={false} zIndex="overlay" aria-labelledby={titleId}>
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel className="conflict-dialog">
          <ModalHeader
            title={isBlocked ? CLOUD_SYNC_PAUSED.title : "Resolve sync conflict"}
            titleId={titleId}
            description={isBlocked ? CLOUD_SYNC_PAUSED.detail : conflictText}
          />
          <ModalBody>
            {!isBlocked && context.reason && context.reason !== conflictText && (
              <details>
                <summary>Details</summary>
                {context.reason}
              </details>
            )}
            {cloudProject && <p>{cloudProject}</p>}
            {findings.isLocalCopyNewer && !isCloudCopyLost(context) && <p>{LOCAL_COPY_IS_NEWER}</p>}
            {isBlocked && findings.missing && !findings.isLocalCopyNewer && (
              <p>
                {findings.missing}. Keep local changes re-creates them in the cloud; Restore cloud version removes them
                here.
              </p>
            )}
            {laterChanges && !copy && options.some(({ action }) => action === "restore-cloud") && (
              <p>“Restore cloud version” also discards your later changes to {laterChanges}.</p>
            )}
            {error && (
              <p role="alert" className="conflict-error">
                {error}
              </p>
            )}
            {copy
              ? [`"${copy.project.name}" is ready.`, missingSoundsText(copy.missingSounds)].map((text) => (
                  <p key={text}>{text}</p>
                ))
              : options.map(({ id, action, title, description }) => (
                  <BareButton
                    key={id}
                    id={id}
                    className="option"
                    disabled={running !== null}
                    onClick={() => run(action)}
                  >
                    <span>
                      {title}
                      <small>
                        {action === "keep-local" && canForce ? forceDescription(unsentChanges) : description}
                      </small>
                    </span>
                    {running === action ? <Spinner /> : <Icon name="chevron-right" size={14} />}
                  </BareButton>
                ))}
          </ModalBody>
          <ModalFooter>
            <Button variant="ghost" disabled={running !== null} onClick={onClose}>
              {isBlocked || copy ? "Close" : "Decide later"}
            </Button>
            {copy && (
              <Button variant="primary" isBusy={running !== null} onClick={openCopy}>
                Open the copy
              </Button>
            )}
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

/**
 * With "the tempo" it ends in "give up the rest of your changes to the tempo."; with null it stops
 * after "the rest".
 */
const forceDescription = (changed: string | null): string =>
  `Re-apply what still fits, and give up the rest${changed ? ` of your changes to ${changed}` : ""}.`;

/** `"Cloud project: tempo 84 key F minor"`, as far as it is known. */
function cloudProjectText(project: unknown): string | null {
  // The context's project is of unknown shape. Without an id and a name it isn't taken for a
  // project, though neither of them is shown.
  if (!isRecord(project) || typeof project.id !== "string" || typeof project.name !== "string") return null;
  const { tempo, key } = project;
  // Each part brings its own leading blank, so they join without a separator. Tempo 84 without a
  // key gives "Cloud project: tempo 84"; with neither known the text is empty and the dialog
  // leaves the paragraph out.
  const known = [typeof tempo === "number" && ` tempo ${tempo}`, typeof key === "string" && key && ` key ${key}`];
  const text = known.filter(Boolean).join("");
  return text && `Cloud project:${text}`;
}

/** What is in conflict, as the user knows it: the reason is worded for who looks into it. */
function conflictTextOf(context: ConflictContext, changed: string | null): string {
  // Here the reason itself is the text, and the dialog then leaves out the details that would
  // repeat it.
  if (isCloudCopyLost(context)) return context.reason;
  return changed
    ? `Your changes to ${changed} don’t fit the cloud version.`
    : "The server rejected one or more local changes.";
}

/**
 * These lists live outside the component because the effect in useChangedParts depends on their
 * identity. A list made anew at each render would read the queue again each time.
 */
const IN_CONFLICT = ["conflict"] as const;
const BEHIND_CONFLICT = ["pending", "retrying", "dead"] as const;
const UNSENT = [...IN_CONFLICT, ...BEHIND_CONFLICT] as const;

/** What the project's edits in these states change. */
function useChangedParts(context: ConflictContext, states: readonly OpQueueEntry["state"][]): string | null {
  const projectId = sessionStore.use.projectId();
  const [changed, setChanged] = useState<string | null>(null);
  // The agent may go on while the dialog stands open.
  const generation = useWorkingGeneration();
  // Reads the queue again when the project, the conflict or the local work changes. The former
  // text stays until the new one is there, and also when the read fails.
  useEffect(() => {
    let isCurrent = true;
    const ignore = () => {};
    getOpQueueStore()
      .listByProject(projectId, states)
      .then((entries) => {
        const ops = entries.flatMap((entry) => withoutMomentaryTempo(entry.ops));
        // A read that was overtaken by a newer one, or by the closing of the dialog, must not set
        // its older text.
        if (isCurrent) setChanged(describeChangedParts(ops, knownParts(context.snapshot)));
      }, ignore);
    return () => {
      isCurrent = false;
    };
  }, [projectId, context, states, generation]);
  return changed;
}

/** What the user has deleted is only in the cloud's copy. */
function knownParts(cloud: ConflictContext["snapshot"]): KnownParts {
  // The local view has only what still exists here, so an edit that deletes a track would find no
  // name for it.
  const { tracks, clips, automationLanes } = getProjectView();
  const withCloud = <Part extends { readonly id: string }>(
    theirs: readonly Part[] = [],
    own: Iterable<[string, Part]>,
  ) => new Map([...theirs.map((part) => [part.id, part] as const), ...own]);
  // Own parts come after the cloud's in the map, so they win under the same id. If the cloud has
  // t1 "Bass" and t2 "Drums", and here t1 is "Sub" and t2 is deleted, the result is "Sub" and
  // "Drums".
  return {
    tracks: withCloud(cloud?.tracks, tracks),
    clips: withCloud(cloud?.clips, clips),
    automationLanes: withCloud(cloud?.automationLanes, automationLanes),
  };
}

interface CloudFindings {
  /** What the cloud copy lacks of this device's. */
  readonly missing: string | null;
  /** Then the two copies can't be brought together. */
  readonly isLocalCopyNewer: boolean;
}

/** Asks the hosted service about its copy. Until it answers, what was found out before holds. */
function useCloudFindings(context: ConflictContext): CloudFindings {
  const projectId = sessionStore.use.projectId();
  const isBlocked = context.syncBlocked !== undefined;
  const isKnownAsLost = isCloudCopyLost(context);
  const [findings, setFindings] = useState<CloudFindings>({ missing: null, isLocalCopyNewer: isKnownAsLost });
  useEffect(() => {
    // Findings about another project or an earlier state of the conflict must not stand while the
    // new answers are awaited.
    setFindings({ missing: null, isLocalCopyNewer: isKnownAsLost });
    if (!projectId) return;
    let isCurrent = true;
    // The two answers come in either order and each knows one field, so they are merged into what
    // is there and don't replace it.
    const add = (found: Partial<CloudFindings>) => isCurrent && setFindings((known) => ({ ...known, ...found }));
    const ignore = () => {};
    const coordinator = getProjectSyncCoordinator();
    // An unreachable service changes nothing. Any other answer decides the field, even against
    // what the context had suggested.
    coordinator
      .askForCloudCopy(projectId)
      .then((copy) => copy !== "unreachable" && add({ isLocalCopyNewer: copy === "outdated" }), ignore);
    // What the cloud lacks is asked for and shown only while sync is paused. If the preview fails,
    // the paragraph about it is left out.
    if (isBlocked) {
      coordinator
        .previewBlockedRepair(projectId)
        .then(({ preview }) => add({ missing: describeCloudMissing(preview.missing) }), ignore);
    }
    return () => {
      isCurrent = false;
    };
  }, [projectId, isBlocked, isKnownAsLost]);
  return findings;
}

/**
 * What is left of the props after the context is handed on to the recovery functions as their
 * events.
 */
function useConflictRecovery({ context, ...events }: SyncConflictRecoveryDialogProps) {
  const { notify } = usePlatformAdapter();
  const [running, setRunning] = useState<RecoveryAction | null>(null);
  const [error, setError] = useState<string | null>(null);
  /** One that lacks sounds: the user reads which before it is opened. */
  const [copy, setCopy] = useState<ConflictCopy | null>(null);
  // Set when the local changes were refused. The next "Keep local changes" sends this key along,
  // and its description tells what forcing them costs.
  const [refusedKey, setRefusedKey] = useState<string | null>(null);

  // A copy with all its sounds is opened at once. One that lacks some is kept in the state, and
  // the dialog swaps its options for the list of those sounds and a button to open it.
  async function duplicate(projectId: string): Promise<void> {
    const made = await copyConflictedProject(projectId, sessionStore.getState().projectName, events);
    if (made.missingSounds.length > 0) setCopy(made);
    else await moveToConflictCopy(projectId, made, events);
  }

  // Runs one step and turns its failure into text, so callers needn't catch anything. Steps don't
  // overlap, because the buttons that start them are held back while one is running.
  async function recover(action: RecoveryAction, step: (projectId: string) => Promise<void>): Promise<void> {
    // Read at the click and not at the render, so the step works on the project that is open now.
    const { projectId } = sessionStore.getState();
    if (!projectId) return;
    setRunning(action);
    setError(null);
    // An earlier refusal ends with each new attempt. The run function has already put the key into
    // its decision by then, so a forced attempt still carries it.
    setRefusedKey(null);
    try {
      await step(projectId);
    } catch (failure) {
      const message = messageOf(failure, "Conflict recovery failed");
      // The message is shown in the dialog for each failure; a notice is added unless the local
      // changes were refused.
      setError(message);
      // The dialog goes on with a question. A notice would still be there when it is answered, and all is well.
      if (action === "keep-local" && failure instanceof LocalWorkRefusedError) setRefusedKey(failure.requestKey);
      else notify("warn", message);
    }
    // Reached after success and failure alike, so the buttons come back and another way can be
    // tried.
    setRunning(null);
  }

  function run(action: RecoveryAction): void {
    if (action === "duplicate-local") {
      void recover(action, duplicate);
      return;
    }
    const isBlocked = context.syncBlocked !== undefined;
    // The key goes only with "keep-local": restoring the cloud's version after a refusal must not
    // be taken for forcing the local changes.
    const decision = { action, isBlocked, refusedKey: action === "keep-local" ? refusedKey : null };
    void recover(action, (projectId) => settleConflict(projectId, decision, events));
  }

  return {
    running,
    error,
    copy,
    canForce: refusedKey !== null,
    run,
    // Counts as part of duplicating. The copy stays in the state if the move fails, so the button
    // can be pressed again without making a second copy.
    openCopy: () => copy && void recover("duplicate-local", (projectId) => moveToConflictCopy(projectId, copy, events)),
  };
}
