/*
 * Offers a button that copies a text and answers the click with a check mark for 1.5 seconds, and
 * a bar that holds such buttons at a corner of a message. The bar only sets the class names for
 * its placement.
 */
import { IconButton } from "@corvane/page/ui";
import { type ReactNode, useEffect, useState } from "react";
import { copyTextToClipboard } from "./copyText.ts";

const FEEDBACK_MS = 1500;

export function CopyTextButton({ text, label }: { readonly text: string; readonly label: string }) {
  // A count instead of a flag, so that each click restarts the time: a second click after 1 second
  // clears the first timer, and the check mark stays until 2.5 seconds.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), FEEDBACK_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  return (
    <IconButton
      icon={copies > 0 ? "check" : "copy"}
      size="row"
      label={label}
      title={copies > 0 ? "Copied" : label}
      onClick={(event) => {
        // The message around it may be a button, too.
        event.stopPropagation();
        void copyTextToClipboard(text);
        setCopies((count) => count + 1);
      }}
    />
  );
}

/** Shows while the message around it is hovered or holds the keyboard's focus. */
export function MessageActionsBar({
  children,
  placement,
}: {
  readonly children: ReactNode;
  readonly placement: "top-right" | "bottom-right";
}) {
  return (
    <div className={`chat-message-actions ${placement}`} data-testid="chat-message-actions">
      {children}
    </div>
  );
}
