/*
 * Checks that a meter written into mutation metadata reads back equal, with or without other
 * metadata beside it.
 */
import { expect, it } from "vitest";
import { HISTORY_METER_METADATA_KEY, readHistoryMeter, withHistoryMeter } from "./historyMeter.ts";

it("keeps a step's meter beside whatever else is known of its mutation", () => {
  const meter = { before: "4/4", after: "3/4" };
  const metadata = withHistoryMeter({ tool: "edit" }, meter);
  expect(metadata).toEqual({ tool: "edit", [HISTORY_METER_METADATA_KEY]: meter });
  expect(readHistoryMeter(metadata)).toEqual(meter);
  expect(readHistoryMeter(withHistoryMeter(undefined, meter))).toEqual(meter);
  // In the last case the numeric 4 rejects the whole meter, though "3/4" is a string.
  for (const unreadable of [undefined, {}, { [HISTORY_METER_METADATA_KEY]: { before: 4, after: "3/4" } }]) {
    expect(readHistoryMeter(unreadable)).toBeUndefined();
  }
});
