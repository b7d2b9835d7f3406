import type { NoticeAction } from "@corvane/agent";
import { createStore } from "zustand/vanilla";

export interface AppNotification {
  readonly id: number;
  readonly type: "info" | "warn" | "error";
  readonly message: string;
  readonly action?: NoticeAction;
  /** Grows each time the same is said again. */
  readonly revision: number;
}

/** What the user is being told, the oldest first. */
export const notificationStore = createStore<{ readonly notifications: readonly AppNotification[] }>(() => ({
  notifications: [],
}));

let lastId = 0;

export function publishNotification(type: AppNotification["type"], message: string, action?: NoticeAction): void {
  const { notifications } = notificationStore.getState();
  const known = notifications.find((each) => each.type === type && each.message === message);
  if (known) {
    const again = { ...known, action, revision: known.revision + 1 };
    notificationStore.setState({ notifications: notifications.map((each) => (each === known ? again : each)) });
    return;
  }
  lastId += 1;
  notificationStore.setState({ notifications: [...notifications, { id: lastId, type, message, action, revision: 0 }] });
}

export function dismissNotification(id: number): void {
  notificationStore.setState(({ notifications }) => ({
    notifications: notifications.filter((each) => each.id !== id),
  }));
}
