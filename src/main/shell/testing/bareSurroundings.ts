import { studioAddresses } from "../addresses.ts";
import type { StudioSurroundings } from "../studio.ts";

/** Of a studio without any service. */
export const BARE_SURROUNDINGS: StudioSurroundings = {
  featureFlagsOverride: "",
  localService: null,
  addresses: () => studioAddresses(false, {}, null),
};
