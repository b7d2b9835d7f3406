/*
 * Fills the details card of the sync chip with texts and buttons that fit the project's mode. One
 * hook makes the contents for the modes around publication, another the content for a project that
 * is cloud backed, and the mode picks which is spread onto the shared card. Publishing and
 * cancelling go through functions that tell the user the result themselves and answer whether the
 * card may close. The busy flags live in the hooks here, while the state of the project and its
 * sync comes from the stores.
 */
import { messageOf, pageLogger, withoutIds } from "@corvane/page/log";
import {
  type ProjectItem,
  projectStore,
  retryDeadOperations,
  type SyncChipMode,
  type SyncStatusPresentation,
  summarizeAssetTransfers,
} from "@corvane/page/project/catalog";
import { hasLocalProjectBridge } from "@corvane/page/project/core";
import { activeProjectPublicationGuidance, syncStore } from "@corvane/page/project/sync";
import { useAuth } from "@corvane/page/session";
import { Button, usePlatformAdapter } from "@corvane/page/ui";
import { type ReactNode, type RefObject, useState } from "react";
import type { CardPlace } from "../status/placeFloatingCard.ts";
import { StatusDetailsCard, type StatusDetailsCardProps } from "../status/StatusDetailsCard.tsx";
import { publicationTexts } from "./publicationTexts.ts";
import { cancelPublicationWithNotices, publishProjectWithNotices } from "./publishProjectWithNotices.ts";
import { usePendingChatSync } from "./usePendingChatSync.ts";

interface SyncDetailsCardProps {
  readonly card: RefObject<HTMLDivElement | null>;
  readonly place: CardPlace;
  readonly project: ProjectItem;
  readonly mode: SyncChipMode;
  readonly presentation: SyncStatusPresentation;
  readonly onClose: () => void;
  /** Shows the ways out of the conflict. */
  readonly onResolve: () => void;
}

/**
 * All but `more` and `actions` is spread onto `StatusDetailsCard`, so those names have to stay the
 * card's own. The two others become its children, the actions inside a footer.
 */
type Content = Pick<StatusDetailsCardProps, "status" | "statusTone" | "heading" | "detail"> & {
  readonly more?: ReactNode;
  readonly actions?: ReactNode;
};

/** How the project stands with the cloud, and what can be done about it. */
export function SyncDetailsCard(props: SyncDetailsCardProps) {
  const { card, place, project, mode } = props;
  // Both hooks run whatever the mode is, as React needs the same hooks in the same order at each
  // render, and the mode can change while the card is open.
  const publication = usePublicationContent(props);
  const synced = useSyncContent(props);
  const { more, actions, ...texts } = mode === "cloud_backed" ? synced : publication[mode];
  return (
    <StatusDetailsCard
      ref={card}
      id="sync-status-details"
      label={`Project sync: ${project.name}`}
      align="left"
      place={place}
      {...texts}
    >
      {more}
      {actions && <footer>{actions}</footer>}
    </StatusDetailsCard>
  );
}

/**
 * Builds the contents of all three modes at each render, and the caller takes one. The `Exclude`
 * in the return type makes a mode added to `SyncChipMode` a type error until it gets a content
 * here.
 */
function usePublicationContent({
  project,
  onClose,
}: SyncDetailsCardProps): Readonly<Record<Exclude<SyncChipMode, "cloud_backed">, Content>> {
  const { id: projectId } = project;
  const { notify } = usePlatformAdapter();
  const { ensureSession } = useAuth();
  // A project without an entry gives undefined, which the comparison turns into false.
  const inFlight = projectStore(({ projectPublicationInFlight }) => projectPublicationInFlight.get(projectId) === true);
  // Covers the time from the press until the store has the publication in flight, since the
  // session is awaited before that. Without it the button would look idle and take a second press
  // meanwhile.
  const [isStarting, setStarting] = useState(false);
  const [isCancelling, setCancelling] = useState(false);
  const isPublishing = isStarting || inFlight;
  const hasStore = hasLocalProjectBridge();

  async function publish() {
    if (isPublishing || !hasStore) return;
    setStarting(true);
    // Failures of publishing come back as a notice and an answer instead of an error, so the busy
    // flag is taken back after them, too.
    const start = await publishProjectWithNotices({ projectId, ensureSession, notify });
    setStarting(false);
    // Without a session the card stays, so that the user can press again after signing in.
    // "unavailable" and "started" both close it, and "started" includes an attempt that failed and
    // was told in a notice.
    if (start !== "needs-sign-in") onClose();
  }
  async function cancel() {
    setCancelling(true);
    const isCancelled = await cancelPublicationWithNotices(projectId, notify);
    setCancelling(false);
    // After a failure the card stays open with its button ready for another try.
    if (isCancelled) onClose();
  }
  async function fix() {
    try {
      // The card closes once the request has gone through. An error is logged and leaves it open.
      await projectStore.getState().requestPublicationBlockedFix(projectId);
      onClose();
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Publication blocked fix failed:", error);
    }
  }

  // While publishing this is the card's one action and looks like a button. Beside the retry of a
  // blocked publication it steps back as text.
  const cancelButton = (variant: "secondary" | "text") => (
    <Button size="toolbar" variant={variant} isBusy={isCancelling} disabled={!hasStore} onClick={cancel}>
      {isCancelling ? "Cancelling…" : "Cancel publish"}
    </Button>
  );
  // Looks at this project alone. Where there is no guidance, the blocked content falls back to a
  // general heading and an empty detail, and shows no button for a fix.
  const blocked = activeProjectPublicationGuidance({ projects: [project], projectId });
  return {
    local_only: {
      status: "Local only",
      statusTone: "accent",
      heading: "Sync to cloud",
      detail: publicationTexts().offer,
      actions: (
        <Button
          size="toolbar"
          data-testid="studio-publish-project"
          isBusy={isPublishing}
          disabled={!hasStore}
          onClick={publish}
        >
          {isPublishing ? "Publishing…" : "Publish to cloud"}
        </Button>
      ),
    },
    publishing: {
      status: "Syncing",
      heading: "Syncing to cloud",
      detail:
        "Publishing this project to the cloud. You can keep editing — changes made during upload will sync after finalize.",
      actions: cancelButton("secondary"),
    },
    publish_blocked: {
      status: "Blocked",
      statusTone: "error",
      heading: blocked?.guidance.summary ?? "Publish blocked",
      detail: withoutIds(blocked?.guidance.detail ?? ""),
      actions: (
        <>
          {blocked?.fixLink && (
            <Button size="toolbar" title={blocked.fixLink.tooltip} disabled={inFlight} onClick={fix}>
              {blocked.fixLink.label}
            </Button>
          )}
          <Button size="toolbar" isBusy={isPublishing} onClick={publish}>
            {isPublishing ? "Retrying…" : "Retry publish"}
          </Button>
          {cancelButton("text")}
        </>
      ),
    },
  };
}

/**
 * Makes the content for a project in the cloud. `status` and `heading` are the same title on
 * purpose of the card's rule for equal texts: it then shows the title once, as the heading, and
 * gives that the tone if it is "error".
 */
function useSyncContent({ project, presentation, onClose, onResolve }: SyncDetailsCardProps): Content {
  const status = syncStore.use.projectSyncStatus();
  const reason = syncStore.use.projectSyncReason();
  const conflict = syncStore.use.projectConflictContext();
  const assets = summarizeAssetTransfers(
    syncStore.use.projectAssetSyncSummary(),
    syncStore.use.projectAssetTransferProgress(),
  );
  // Chats that wait have a retry and a busy flag of their own, apart from the project's retry
  // below.
  const chats = usePendingChatSync(project.id, project.lifecycle);
  const [isRetrying, setRetrying] = useState(false);
  const { notify } = usePlatformAdapter();

  async function retry() {
    setRetrying(true);
    try {
      await retryDeadOperations(project.id);
      onClose();
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Retry sync failed:", error);
      notify("warn", messageOf(error, "Failed to retry sync"));
    } finally {
      // Runs after a failure as well, when the card is still open and its button must become
      // usable again.
      setRetrying(false);
    }
  }

  // The status has one value at a time, so at most one of the two buttons shows. With neither,
  // `actions` is false and the card leaves its footer out.
  const canRetry = status === "dead";
  // The status alone isn't enough: the button reads `conflict.syncBlocked`, so the context has to
  // be there as well.
  const canResolve = status === "conflict" && conflict !== null;
  // The detail takes the first that applies: the running retry, the reason from the store, then
  // the presentation's general text. For a "dead" project with a reason, that reason shows until
  // the retry is pressed.
  return {
    status: presentation.title,
    statusTone: presentation.iconClassName,
    heading: presentation.title,
    detail: isRetrying ? "Retrying sync…" : (reason ?? presentation.detail),
    more: (
      <>
        {assets && <p>{assets}</p>}
        {chats.notice && (
          <div className="status-card-row" title={chats.notice.tooltip}>
            <span className="grow">
              {chats.notice.label}
              {chats.notice.count > 1 && ` (${chats.notice.count})`}
            </span>
            <Button size="toolbar" title={chats.notice.tooltip} isBusy={chats.isRetrying} onClick={chats.retry}>
              {chats.isRetrying ? "Retrying…" : "Retry"}
            </Button>
          </div>
        )}
      </>
    ),
    actions: (canRetry || canResolve) && (
      <>
        {canRetry && (
          <Button size="toolbar" isBusy={isRetrying} onClick={retry}>
            {isRetrying ? "Retrying…" : "Retry sync"}
          </Button>
        )}
        {canResolve && (
          <Button size="toolbar" onClick={onResolve}>
            {conflict.syncBlocked ? "View details" : "Resolve conflict"}
          </Button>
        )}
      </>
    ),
  };
}
