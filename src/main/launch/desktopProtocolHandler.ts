/*
 * Claims the studio's link scheme with the operating system, or logs why it didn't. Whether this
 * run may claim at all is decided first, from isPackaged and the environment; then each scheme is
 * registered on its own.
 */
import type { DesktopApp } from "@corvane/desktop";
import { DESKTOP_PROTOCOL, shouldClaimDesktopProtocol } from "../shell/desktopProtocol.ts";

type SchemeOwner = Pick<DesktopApp, "ownsScheme" | "claimScheme">;

export const DESKTOP_PROTOCOLS = [DESKTOP_PROTOCOL];

/** Has the operating system open the studio's links with the studio. */
export function registerDesktopProtocolHandler(
  app: SchemeOwner & Pick<DesktopApp, "isPackaged">,
  environment: NodeJS.ProcessEnv = process.env,
): void {
  if (shouldClaimDesktopProtocol(app.isPackaged, environment)) {
    for (const scheme of DESKTOP_PROTOCOLS) registerDesktopProtocol(app, scheme);
    return;
  }
  console.info(
    "[auth] Development run: leaving desktop protocol handlers to the installed app (set CORVANE_DEV_PROTOCOL=1 to claim them)",
  );
}

export function registerDesktopProtocol(app: SchemeOwner, scheme: string): void {
  const refusal = `[auth] Failed to register ${scheme}:// protocol handler`;
  try {
    // Ownership is asked first, so a scheme the studio already owns isn't claimed again.
    if (app.ownsScheme(scheme)) console.info(`[auth] Protocol handler already registered for ${scheme}`);
    else if (app.claimScheme(scheme)) console.info(`[auth] Registered ${scheme}:// protocol handler`);
    else console.warn(refusal);
  } catch (error) {
    // A throw ends as a warning, just like a refusal, so it doesn't stop the caller.
    console.warn(refusal, error);
  }
}
