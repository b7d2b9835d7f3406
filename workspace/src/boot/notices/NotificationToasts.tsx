/*
 * Draws the notification store as a list of toasts. After each change of the store the list is
 * measured, and its height goes into a CSS variable for whatever shares the corner. Each toast
 * runs its own timer, which is off while the toast is held. Timer, Escape, action and close button
 * all end in dismissNotification, and the toast vanishes because the store no longer has it.
 */
import { Button, Icon, IconButton, type IconName } from "@corvane/page/ui";
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { useStore } from "zustand";
import { type AppNotification, dismissNotification, notificationStore } from "./notificationStore.ts";
import "./notices.css";

const TOAST_MS = 8000;
const GAP_PX = 8;

/**
 * Since this must satisfy a record over the notification types, a new type without an icon and a
 * label doesn't compile.
 */
const LEVELS = {
  info: { icon: "info", label: "Information" },
  warn: { icon: "triangle-alert", label: "Warning" },
  error: { icon: "circle-alert", label: "Error" },
} as const satisfies Record<AppNotification["type"], { icon: IconName; label: string }>;

export function NotificationToasts() {
  const { notifications } = useStore(notificationStore);
  const list = useRef<HTMLOListElement>(null);
  // A layout effect runs once the DOM has changed but before the browser paints, so the others can
  // make room in the same frame.
  useLayoutEffect(() => publishRoom(list.current), [notifications]);
  return (
    <ol ref={list} className="notices" aria-label="Notifications" aria-live="polite" aria-relevant="additions">
      {notifications.map((notification) => (
        <Toast key={notification.id} {...notification} />
      ))}
    </ol>
  );
}

/** What else stands in that corner stands above them. */
function publishRoom(list: HTMLElement | null): void {
  const notices = [...(list?.children ?? [])] as HTMLElement[];
  // Each toast brings one gap: heights of 40 and 60 make 40 + 8 + 60 + 8 = 116px, and an empty
  // list makes 0px.
  const height = notices.reduce((sum, { offsetHeight }) => sum + offsetHeight + GAP_PX, 0);
  document.documentElement.style.setProperty("--notices-room", `${height}px`);
}

/**
 * Stands outside the component to remain the same function: useSyncExternalStore subscribes anew
 * whenever it is given another.
 */
function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

function Toast({ id, type, message, action, revision, isLasting }: AppNotification) {
  const [isHovered, setHovered] = useState(false);
  // Focus that moves between two buttons of the same toast blurs the first, but relatedTarget is
  // still inside, so this stays true.
  const [isFocused, setFocused] = useState(false);
  // Whoever lets a long export run and looks at something else meanwhile still hears how it ended.
  const isUnseen = useSyncExternalStore(onVisibilityChange, () => document.hidden);
  const isHeld = isLasting || isHovered || isFocused || isUnseen;
  const { icon, label } = LEVELS[type];
  // Said again, it stays for the whole time again.
  useEffect(() => {
    // The end of a hold starts the full 8 seconds, not what was left: hovered at 7 seconds and let
    // go at 10, the toast goes at 18.
    if (isHeld) return undefined;
    const timer = setTimeout(() => dismissNotification(id), TOAST_MS);
    return () => clearTimeout(timer);
  }, [id, isHeld, revision]);
  return (
    <li
      className="agent-pop-in float notice"
      data-testid="studio-notification-toast"
      data-level={type}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onFocus={() => setFocused(true)}
      onBlur={({ currentTarget, relatedTarget }) => setFocused(currentTarget.contains(relatedTarget))}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.preventDefault();
        // Otherwise the same key press could also close something that listens further up.
        event.stopPropagation();
        dismissNotification(id);
      }}
    >
      <Icon name={icon} />
      <span className="grow">
        <span className="studio-unseen">{label}: </span>
        {message}
      </span>
      {action && (
        <Button
          size="row"
          onClick={() => {
            // Dismissed first, because an action that publishes the same message again would
            // otherwise only renew this toast, under the same id, and then lose it.
            dismissNotification(id);
            action.run();
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton
        icon="x"
        size="row"
        label={`Dismiss notification: ${message}`}
        title="Dismiss"
        onClick={() => dismissNotification(id)}
      />
    </li>
  );
}
