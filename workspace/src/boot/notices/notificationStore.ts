import type { NoticeAction } from "@corvane/agent";
import { createStore } from "zustand/vanilla";

export interface AppNotification {
  readonly id: number;
  readonly type: "info" | "warn" | "error";
  readonly message: string;
  readonly action?: NoticeAction;
  /** Grows each time the same is said again. */
  readonly revision: number;
  /** It goes by itself, but not before what it tells of is over. */
  readonly isLasting: boolean;
}

/** What the user is being told, the oldest first. */
export const notificationStore = createStore<{ readonly notifications: readonly AppNotification[] }>(() => ({
  notifications: [],
}));

let lastId = 0;

export function publishNotification(
  type: AppNotification["type"],
  message: string,
  action?: NoticeAction,
  until?: Promise<unknown>,
): void {
  const { notifications } = notificationStore.getState();
  const known = notifications.find((each) => each.type === type && each.message === message);
  const said = { type, message, action, isLasting: until !== undefined };
  if (known) {
    const again = { ...said, id: known.id, revision: known.revision + 1 };
    notificationStore.setState({ notifications: notifications.map((each) => (each === known ? again : each)) });
    dismissAfter(again, until);
    return;
  }
  lastId += 1;
  const notification = { ...said, id: lastId, revision: 0 };
  notificationStore.setState({ notifications: [...notifications, notification] });
  dismissAfter(notification, until);
}

function dismissAfter(said: AppNotification, until: Promise<unknown> | undefined): void {
  const dismiss = () => {
    // Said again meanwhile, it tells of something else that still lasts.
    if (notificationStore.getState().notifications.includes(said)) dismissNotification(said.id);
  };
  until?.then(dismiss, dismiss);
}

export function dismissNotification(id: number): void {
  notificationStore.setState(({ notifications }) => ({
    notifications: notifications.filter((each) => each.id !== id),
  }));
}
