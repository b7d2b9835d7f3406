import "./pip.css";
import { useKeptFocus } from "@corvane/page/ui";
import type { MouseEvent } from "react";

/** "overridden": there is a lane, but it is switched off, as after a move by hand. */
export type AutomationPresence = "none" | "following" | "overridden";

interface AutomationPresencePipProps {
  readonly presence: AutomationPresence;
  readonly onReenable: () => void;
  /** The control's own name. */
  readonly controlLabel: string;
  /** For controls that are one line high. */
  readonly inline?: boolean;
}

/** Tells on a control whether it follows a lane, and switches the lane on again. */
export function AutomationPresencePip(props: AutomationPresencePipProps) {
  const { presence, onReenable, controlLabel, inline = false } = props;
  const isFollowing = presence === "following";
  const kept = useKeptFocus({
    disabled: isFollowing,
    onClick(event: MouseEvent) {
      event.stopPropagation();
      onReenable();
    },
  });
  if (presence === "none") return null;
  return (
    // A control with a disabled button right inside looks disabled itself.
    <span className={inline ? "automation-pip inline" : "automation-pip"}>
      <button
        {...kept}
        type="button"
        title={
          isFollowing
            ? `${controlLabel} is following automation`
            : `${controlLabel} automation is off — click to re-enable`
        }
        aria-label={isFollowing ? `${controlLabel} following automation` : `Re-enable ${controlLabel} automation`}
        data-testid="automation-presence-pip"
        data-automation-presence={presence}
        // The control under it would begin a drag.
        onPointerDown={(event) => event.stopPropagation()}
      />
    </span>
  );
}
