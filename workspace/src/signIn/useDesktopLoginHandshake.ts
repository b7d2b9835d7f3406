/*
 * Ties one login handshake to a mounted component: deep links from the desktop bridge feed it, and
 * its store re-renders the component.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { createDesktopLoginHandshake, type LoginSurroundings } from "./desktopLoginHandshake.ts";

/** The sign-in of one screen; it ends with the screen. */
export function useDesktopLoginHandshake(surroundings: LoginSurroundings) {
  const latest = useRef(surroundings);
  useEffect(() => {
    latest.current = surroundings;
  });
  // Created on the first render only, so it reads surroundings through a getter; a plain value
  // would stay that of the first render.
  const [handshake] = useState(() => createDesktopLoginHandshake(() => latest.current));
  useEffect(() => {
    // Without a bridge nothing is subscribed, and cleanup only disposes the handshake.
    const stopListening = desktopBridge()?.onDeepLink(handshake.takeDeepLink);
    return () => {
      stopListening?.();
      handshake.dispose();
    };
  }, [handshake]);
  const { startHandshake, cancelHandshake, reset } = handshake;
  return { state: useStore(handshake.state), startHandshake, cancelHandshake, reset };
}
