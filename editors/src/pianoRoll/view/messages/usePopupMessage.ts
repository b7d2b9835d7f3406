/*
 * Holds the state of one popup and gives the actions that show and hide it. The actions are made
 * once and keep their identity, so they read the defaults through `latest` at the time of the
 * call.
 */
import { useLatest } from "@corvane/page/ui";
import { useState } from "react";
import type { ClientPoint } from "../../interaction/interactionOptions.ts";
import { POPUP_DURATION_MS } from "./PopupMessage.tsx";

interface PopupMessageState extends ClientPoint {
  readonly visible: boolean;
  readonly message: string;
  readonly duration: number;
  /** How many there have been: each stays for its whole time. */
  readonly count: number;
}

interface PopupMessageOptions {
  readonly defaultDuration?: number;
  /** For messages that belong to no place. */
  readonly getDefaultPosition: () => ClientPoint;
}

export interface ShowPopupMessageOptions {
  readonly point?: Partial<ClientPoint>;
  readonly duration?: number;
}

export function usePopupMessage({ defaultDuration = POPUP_DURATION_MS, getDefaultPosition }: PopupMessageOptions) {
  const [popup, setPopup] = useState<PopupMessageState>({
    x: 0,
    y: 0,
    visible: false,
    message: "",
    duration: defaultDuration,
    count: 0,
  });
  const latest = useLatest({ defaultDuration, getDefaultPosition });
  const [actions] = useState(() => ({
    showPopupMessage(message: string, { point, duration }: ShowPopupMessageOptions = {}) {
      const defaults = latest.current;
      // A point may be partial: with only `y` given, `x` comes from the default position.
      const position = { ...defaults.getDefaultPosition(), ...point };
      const shown = { ...position, visible: true, message, duration: duration ?? defaults.defaultDuration };
      // The updater counts from the current state, so the same message shown twice still changes
      // `count` and restarts its time.
      setPopup(({ count }) => ({ ...shown, count: count + 1 }));
    },
    // Position and count stay, so the text fades out where it stood.
    hidePopupMessage: () => setPopup((current) => ({ ...current, visible: false, message: "" })),
  }));
  return { popup, ...actions };
}
