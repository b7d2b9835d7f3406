/*
 * Publishes one message twice with different promises and checks that it stays a single lasting
 * notice until the second promise settles, even by failing.
 */
import { expect, it } from "vitest";
import { notificationStore, publishNotification } from "./notificationStore.ts";

it("tells of what lasts until it is over, and of two such things until both are", async () => {
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const shown = () => notificationStore.getState().notifications.map(({ isLasting }) => isLasting);
  for (const { promise } of [first, second]) publishNotification("info", "Being read", undefined, promise);
  expect(shown()).toEqual([true]);
  // The second publishing replaced the entry that this promise belongs to, so its end dismisses
  // nothing.
  first.resolve();
  await first.promise;
  expect(shown()).toEqual([true]);
  second.reject(new Error("It can't be read."));
  await second.promise.catch(() => {});
  expect(shown()).toEqual([]);
});
