/*
 * Adds and removes samples: a registration is validated through `refuseUnless` before `Samples`
 * sees it, and removal goes by asset id, so it drops every buffer held under that id.
 */
import { validateSampleAssetRegistration } from "@corvane/agent/audioEngine";
import { refuseUnless } from "../hostError.ts";
import { textMember } from "../members.ts";
import type { Samples } from "../samples.ts";
import type { Handlers } from "./handlers.ts";

export function sampleRequests(samples: Samples): Handlers<"register_sample_asset" | "unregister_sample_asset"> {
  return {
    register_sample_asset: (members) => samples.register(refuseUnless(() => validateSampleAssetRegistration(members))),
    unregister_sample_asset: (members) => {
      const assetId = textMember(members, "assetId");
      samples.unregister(assetId);
      return { unregistered: true, assetId };
    },
  };
}
