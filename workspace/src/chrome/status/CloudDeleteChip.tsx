/*
 * Shows a chip with a card for deleted projects whose cloud copies are still to go, and lets the
 * user try again. The hook below reads the catalog and keeps the entries that need it. A retry
 * goes through the project store and then reads the catalog anew, so the chip goes away once
 * nothing is pending.
 */
import type { CatalogEntry } from "@corvane/agent";
import { pageLogger, serviceMessageOf } from "@corvane/page/log";
import { cloudDeletePendingNotice, needsCloudDelete, projectStore } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge, listCatalogProjects } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { Button, Icon, Spinner, usePlatformAdapter } from "@corvane/page/ui";
import { useCallback, useEffect, useState } from "react";
import { StatusDetailsCard } from "./StatusDetailsCard.tsx";
import { useAnchoredCard } from "./useAnchoredCard.ts";

/** Is there while projects that were deleted here are still in the cloud. */
export function CloudDeleteChip() {
  const { notify } = usePlatformAdapter();
  const { pending, read } = usePendingCloudDeletes();
  const { isOpen, toggle, container } = useAnchoredCard();
  const [isRetrying, setRetrying] = useState(false);
  const notice = cloudDeletePendingNotice(pending.length);
  // Has to come after the hooks, which React needs in the same order in each render.
  if (!notice) return null;
  const label = notice.count > 1 ? `${notice.label} (${notice.count})` : notice.label;

  async function retry() {
    setRetrying(true);
    try {
      await projectStore.getState().retryPendingCloudDeletes();
      // Must follow the retry to see its result. A catalog that can't be read is logged within
      // read, so the notice below is for a failed retry.
      await read();
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Failed to retry pending cloud deletes:", error);
      notify("warn", serviceMessageOf(error, "Failed to retry cloud delete"));
    } finally {
      // Also runs after a failure, so that the button can be pressed again.
      setRetrying(false);
    }
  }

  return (
    <div ref={container} className="status-anchor">
      <button
        type="button"
        className="status-chip"
        title={notice.tooltip}
        aria-label={`${label}. Show details`}
        aria-expanded={isOpen}
        onClick={toggle}
      >
        {isRetrying ? <Spinner /> : <Icon name="cloud-off" size={14} />}
        {label}
      </button>
      {isOpen && (
        <StatusDetailsCard
          id="cloud-delete-details"
          label="Cloud delete"
          status="Pending"
          statusTone="accent"
          heading={label}
          detail={notice.tooltip}
          align="left"
        >
          <ul>
            {pending.map(({ projectId, name }) => (
              <li key={projectId} className="cut" title={name}>
                {name}
              </li>
            ))}
          </ul>
          <footer>
            <Button size="toolbar" isBusy={isRetrying} onClick={retry}>
              {isRetrying ? "Retrying…" : "Retry cloud delete"}
            </Button>
          </footer>
        </StatusDetailsCard>
      )}
    </div>
  );
}

function usePendingCloudDeletes() {
  const [pending, setPending] = useState<readonly CatalogEntry[]>([]);
  const projectId = sessionStore.use.projectId();
  // The list is read anew after each deletion, here and in the cloud, also when it is as long as before.
  const projects = projectStore.use.projects();
  const read = useCallback(async () => {
    // Without the bridge there is no local catalog to ask, and an empty list hides the chip.
    if (!hasLocalProjectBridge()) return setPending([]);
    try {
      setPending((await listCatalogProjects({ includeArchived: true })).filter(needsCloudDelete));
    } catch (error) {
      // The last list stays as it was, so one failed read doesn't hide projects that are still
      // pending.
      pageLogger.warn("[AgentStatusBar] Failed to load pending archived cloud deletes", error);
    }
  }, []);
  // read uses neither projectId nor projects; they are listed to run it again when they change.
  // void keeps its promise from being returned, as an effect may return only a cleanup function.
  useEffect(() => void read(), [read, projectId, projects]);
  return { pending, read };
}
