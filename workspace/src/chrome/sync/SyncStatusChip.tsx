/*
 * Shows a chip with the sync state of the open project, and from it the details card and the
 * dialog for a conflict. The session names the project, the project store supplies it, and its
 * lifecycle together with the sync store's state gives the badge. A press toggles the card, which
 * floats in a portal at the place `useSyncCard` works out. The card hands over to the dialog by
 * closing first, and the dialog gives the focus back to the chip.
 */
import { useProjectNavigation } from "@corvane/chat/views";
import { finishRecordingBeforeLeaving } from "@corvane/editors/recording";
import {
  getSyncStatusBadge,
  getSyncStatusPresentation,
  type ProjectItem,
  projectStore,
  type SyncChipMode,
  SyncConflictRecoveryDialog,
  syncChipMode,
} from "@corvane/page/project/catalog";
import { useWorkingGeneration } from "@corvane/page/project/read";
import { hurryRealtimeClient, publicationStatusDisplay, syncStore } from "@corvane/page/project/sync";
import { sessionStore } from "@corvane/page/session";
import { Icon, ThemedPortal } from "@corvane/page/ui";
import { useState } from "react";
import { SyncDetailsCard } from "./SyncDetailsCard.tsx";
import { focusSyncChip, SYNC_CHIP_TEST_ID, useSyncCard } from "./useSyncCard.ts";
import "../chrome.css";

/** Whether the open project is safe in the cloud. There is one on the screen: in the chat's header or in the status bar. */
export function SyncStatusChip({ header = false }: { readonly header?: boolean }) {
  const projectId = sessionStore.use.projectId();
  // An id that isn't in the list, or not yet, gives undefined, and then no chip is rendered.
  const project = projectStore(({ projects }) => projects.find(({ id }) => id === projectId));
  // The card of one project has nothing to say of another.
  return project ? <ProjectSyncChip key={projectId} project={project} header={header} /> : null;
}

/**
 * Holds the chip, its card and the dialog together. The unseen live region stays in the page with
 * an empty text, so that screen readers announce the label when it comes in: an error tone in the
 * mode "publish_blocked" is spoken, the same tone in "publishing" isn't.
 */
function ProjectSyncChip({ project, header }: { readonly project: ProjectItem; readonly header: boolean }) {
  const { mode, presentation, badge } = useSyncBadge(project);
  // The header is at the top, so its card opens downwards. From the status bar it opens upwards.
  const card = useSyncCard(header ? "below" : "above");
  const [isResolving, setResolving] = useState(false);
  const { label, icon, iconClassName, spinIcon, showLabel, tooltip } = badge;
  const reason = syncStore.use.projectSyncReason();
  return (
    <>
      <button
        ref={card.chip}
        type="button"
        className={`status-chip tone ${iconClassName}`}
        title={(mode === "cloud_backed" && reason) || (tooltip ?? label)}
        aria-label={`Project sync: ${label}. Show details`}
        aria-expanded={card.isOpen}
        data-testid={SYNC_CHIP_TEST_ID}
        data-sync-mode={mode}
        data-project-revision={useWorkingGeneration()}
        onClick={() => {
          // Runs at each press, also at the one that closes the card.
          hurryRealtimeClient();
          card.toggle();
        }}
      >
        <Icon name={icon} size={14} className={spinIcon ? "spin" : ""} />
        {/* In the status bar nothing else says what the icon is about. */}
        {(showLabel || !header) && <span className="cut">{label}</span>}
      </button>
      <span aria-live="polite" className="studio-unseen">
        {isUrgent(mode, badge.iconClassName) ? `Project sync: ${label}` : ""}
      </span>
      {card.isOpen && (
        <ThemedPortal>
          <SyncDetailsCard
            card={card.card}
            place={card.place}
            project={project}
            mode={mode}
            presentation={presentation}
            onClose={card.close}
            onResolve={() => {
              // Closing takes the card out of the tree, so the dialog and its flag belong to the
              // chip. Kept in the card, they would go with it.
              card.close();
              setResolving(true);
            }}
          />
        </ThemedPortal>
      )}
      {isResolving && (
        <ConflictDialog
          onClose={() => {
            setResolving(false);
            // The button that opened the dialog went with the card, so the focus is led to the
            // chip instead.
            focusSyncChip();
          }}
        />
      )}
    </>
  );
}

/** Only what the user has to act on is in the error's tone. */
const isUrgent = (mode: SyncChipMode, tone: string): boolean =>
  tone === "error" && (mode === "publish_blocked" || mode === "cloud_backed");

/**
 * Brings two sources together: the project's lifecycle and publication, and the sync store's
 * status, pending count and conflict. `presentation` describes the sync alone and goes on to the
 * card, while `badge` also weighs the mode and the publication and dresses the chip.
 */
function useSyncBadge({ id, lifecycle, publicationError, publicationAssetIssues: assetIssues }: ProjectItem) {
  const mode = syncChipMode(lifecycle);
  const syncStatus = syncStore.use.projectSyncStatus();
  const pendingCount = syncStore.use.projectSyncPendingCount();
  const conflict = syncStore.use.projectConflictContext();
  const inFlight = projectStore(({ projectPublicationInFlight }) => projectPublicationInFlight.get(id) === true);
  const presentation = getSyncStatusPresentation(syncStatus, pendingCount, conflict ?? undefined);
  const lifecycleStatusDisplay = publicationStatusDisplay({ lifecycle, inFlight, publicationError, assetIssues });
  const badge = getSyncStatusBadge({
    mode,
    syncStatus,
    syncStatusPresentation: presentation,
    lifecycleStatusDisplay,
  });
  return { mode, presentation, badge };
}

/**
 * Reads the conflict from the store itself, so a change to it reaches the open dialog.
 */
function ConflictDialog({ onClose }: { readonly onClose: () => void }) {
  const { navigateToProject } = useProjectNavigation();
  const current = syncStore.use.projectConflictContext();
  // Solving the conflict takes it away before the dialog has said so.
  const [first] = useState(current);
  // `useState` keeps the value of the first render. With conflict A at opening, a change to B
  // shows B, and once the store has null, A is shown again until the user closes the dialog.
  const context = current ?? first;
  // Reached when there was no conflict at opening and there is none now.
  if (!context) return null;
  return (
    <SyncConflictRecoveryDialog
      context={context}
      onClose={onClose}
      onNavigateToProject={navigateToProject}
      finishRecording={finishRecordingBeforeLeaving}
    />
  );
}
