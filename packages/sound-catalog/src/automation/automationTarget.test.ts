/*
 * Fixes which automation targets the schema accepts, where it reports a wrong one, and the exact
 * key by which each kind is known. A last test follows an effect target from its slot to the
 * instance that stands there.
 */
import { expect, test } from "vitest";
import {
  type AutomationTarget,
  automationTargetIdentityKey,
  automationTargetSchema,
  migrateSlotEffectTargetToInstance,
} from "./automationTarget.ts";

const trackId = "t1";

// The two effectInstance cases differ only in their slot and share one key, so the slot is no part
// of that identity.
test.each([
  [{ kind: "master", param: "gain" }, "master:gain"],
  [{ kind: "track", trackId, param: "volume" }, "track:t1:volume"],
  [{ kind: "effect", trackId, slot: 7, param: "wet" }, "effect:t1:7:wet"],
  [
    { kind: "effectInstance", trackId, effectInstanceId: "reverb", param: "wet", slot: 3 },
    "effectInstance:t1:reverb:wet",
  ],
  [{ kind: "effectInstance", trackId, effectInstanceId: "reverb", param: "wet" }, "effectInstance:t1:reverb:wet"],
  [{ kind: "instrument", trackId, param: "lfo1.rateHz" }, "instrument:t1:lfo1.rateHz"],
  [{ kind: "midi", trackId, controller: 0 }, "midi:t1:0"],
  [{ kind: "midi", trackId, controller: 127 }, "midi:t1:127"],
])("%j is known as %s", (target, key) => {
  // The extra field has to be gone from the result: unknown fields are dropped, not refused.
  expect(automationTargetSchema.parse({ ...target, other: 1 })).toEqual(target);
  expect(automationTargetIdentityKey(target as AutomationTarget)).toBe(key);
});

// One fault per case, with numbers just outside their limits: slots -1 and 8 around 0 to 7,
// controller 128 after 127.
test.each([
  [{ kind: "master", param: "volume" }, ["param"]],
  [{ kind: "track", trackId: "_t", param: "pan" }, ["trackId"]],
  [{ kind: "effect", trackId, slot: 8, param: "wet" }, ["slot"]],
  [{ kind: "effect", trackId, slot: -1, param: "wet" }, ["slot"]],
  [{ kind: "effect", trackId, slot: 0, param: "" }, ["param"]],
  [{ kind: "effectInstance", trackId, effectInstanceId: "a b", param: "wet" }, ["effectInstanceId"]],
  [{ kind: "midi", trackId, controller: 128 }, ["controller"]],
  [{ kind: "midi", trackId, controller: 1.5 }, ["controller"]],
  [{ kind: "tempo" }, ["kind"]],
])("%j is refused at %j", (target, path) => {
  // Comparing the full list shows that the fault gives a single issue. An unknown kind is reported
  // at the kind itself.
  expect(automationTargetSchema.safeParse(target).error?.issues.map((issue) => issue.path)).toEqual([path]);
});

test("a slot becomes the effect that stands there", () => {
  const migrated = (slot: number) =>
    migrateSlotEffectTargetToInstance({ kind: "effect", trackId, slot, param: "wet" }, ["eq", "reverb"]);
  // Slots count from 0, so slot 1 is the reverb. The old slot is kept beside the instance id.
  expect(migrated(1)).toEqual({ kind: "effectInstance", trackId, effectInstanceId: "reverb", param: "wet", slot: 1 });
  // Slot 2 is valid for the schema but lies past the end of this chain of two.
  expect([2, -1, 0.5].map(migrated)).toEqual([null, null, null]);
  expect(migrateSlotEffectTargetToInstance({ kind: "track", trackId, param: "pan" }, ["eq"])).toBeNull();
});
