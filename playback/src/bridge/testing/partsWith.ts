import type { BridgeParts } from "../bridgeParts.ts";

/** Stand-ins for the parts that a part uses: of each, what the test needs. */
export const partsWith = <Name extends keyof BridgeParts>(
  parts: {
    readonly [Each in Name]: Partial<BridgeParts[Each]>;
  },
): Pick<BridgeParts, Name> => parts as Pick<BridgeParts, Name>;
