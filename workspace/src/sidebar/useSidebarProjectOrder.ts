import { resolveSidebarProjectOrder } from "@corvane/agent";
import type { AgentProject } from "@corvane/chat/review";
import { desktopBridge } from "@corvane/page/desktop";
import { useUserSetting, useUserSettingsActions } from "@corvane/page/settings";
import { isRecord } from "@corvane/sound-catalog";
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import {
  mergeSidebarProjectOrder,
  moveProjectByStep,
  moveProjectToGap,
  type SavedProjectOrders,
  withProjectOrder,
} from "./projectOrder.ts";

export interface SidebarProjectOrder {
  /** Null while there is none of the user's own: the latest project comes first then. */
  readonly order: readonly string[] | null;
  readonly ready: boolean;
  /** What can't be kept isn't moved either. */
  readonly canMove: boolean;
  readonly moveToGap: (projectId: string, visibleIds: readonly string[], gap: number) => void;
  readonly moveByStep: (projectId: string, visibleIds: readonly string[], step: -1 | 1) => void;
}

interface SidebarProjectOrderInput {
  readonly projects: readonly AgentProject[];
  /** For this user. Before that, the order would lose every project that is still to come. */
  readonly areProjectsLoaded: boolean;
  readonly userId: string | null;
}

type ReadOrders =
  { readonly step: "reading" | "failed" } | { readonly step: "read"; readonly orders: SavedProjectOrders };

/** The order that the user has given their projects on this machine. Projects come and go in it by themselves. */
export function useSidebarProjectOrder(input: SidebarProjectOrderInput): SidebarProjectOrder {
  const { projects, areProjectsLoaded, userId } = input;
  const settingsOrders = useUserSetting("sidebar_project_order");
  const { updateUserSettings } = useUserSettingsActions();
  const stored = useStoredOrders();
  const [hasWritten, setWritten] = useState(false);

  // The settings may not have been read yet; an order written over them would be lost or would lose others.
  const saved = stored.step === "read" && !hasWritten ? stored.orders : settingsOrders;
  const ready = stored.step !== "reading";
  const savedIds = userId === null ? undefined : saved[userId];
  const order = useMemo(
    () => (ready && areProjectsLoaded && userId !== null ? mergeSidebarProjectOrder(savedIds, projects) : null),
    [ready, areProjectsLoaded, userId, savedIds, projects],
  );

  function save(ids: readonly string[] | null): void {
    const next = ids && userId !== null && stored.step === "read" ? withProjectOrder(saved, userId, ids) : null;
    if (!next) return;
    setWritten(true);
    updateUserSettings({ sidebar_project_order: next });
  }
  // Not after every change of the order: a list that is too long to be kept whole would be written for ever.
  const saveMerged = useEffectEvent(() => save(order));
  useEffect(() => saveMerged(), [projects, areProjectsLoaded, userId, ready]);

  return {
    order,
    ready,
    canMove: order !== null && stored.step === "read",
    moveToGap: (projectId, visibleIds, gap) => save(order && moveProjectToGap(order, visibleIds, projectId, gap)),
    moveByStep: (projectId, visibleIds, step) => save(order && moveProjectByStep(order, visibleIds, projectId, step)),
  };
}

/** As the main process keeps them. When they can't be read, nothing may be written over them. */
function useStoredOrders(): ReadOrders {
  const [orders, setOrders] = useState<ReadOrders>({ step: "reading" });
  useEffect(() => {
    let isShown = true;
    readStoredOrders().then(
      (read) => isShown && setOrders({ step: "read", orders: read }),
      () => isShown && setOrders({ step: "failed" }),
    );
    return () => {
      isShown = false;
    };
  }, []);
  return orders;
}

async function readStoredOrders(): Promise<SavedProjectOrders> {
  const bridge = desktopBridge();
  if (!bridge) throw new Error("There is no main process that keeps preferences");
  const stored: unknown = await bridge.userPreferences.get();
  return resolveSidebarProjectOrder(isRecord(stored) ? stored.sidebar_project_order : null);
}
