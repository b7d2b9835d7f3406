/*
 * Describes the studio's first page to the desktop library: where it loads from, its title and
 * background, and the script that gives it what it must know of its surroundings.
 */
import type { StudioAddresses } from "@corvane/bridge";
import type { FirstPage } from "@corvane/desktop";
import { bridgeScript } from "./bridgeScript.ts";
import { RENDERER_ORIGINS } from "./pageOrigin.ts";
import { DEBUG_MIDI_PERMISSIONS } from "./permissionGuards.ts";
import { PRODUCT_NAME } from "./studio.ts";

export const WINDOW_BACKGROUND = "#11100F";

/** The page that the studio's window shows, and how the window looks until it does. */
export const studioPage = (featureFlagsOverride: string, addresses: () => StudioAddresses): FirstPage => ({
  address: `${RENDERER_ORIGINS[0]}/`,
  title: PRODUCT_NAME,
  background: WINDOW_BACKGROUND,
  // Each call asks for the addresses anew, since they may change once.
  bridgeScript: () =>
    bridgeScript({
      platform: process.platform,
      featureFlagsOverride,
      addresses: addresses(),
      debugMidiPermissions: DEBUG_MIDI_PERMISSIONS,
    }),
});
