/*
 * Checks the lease tracker against a mocked `unregister`, without an audio host. One test follows
 * failed cleanups through their timed retries, the other follows the reserved ids from a pending
 * registration to their release. Mocks and timers are reset after each test, as both tests share
 * `unregister`.
 */
import { AudioSidecarError } from "@corvane/agent";
import { afterEach, expect, it, vi } from "vitest";
import { AudioAnalysisLeaseTracker } from "./audioAnalysisLeases.ts";

const unregister = vi.fn(async (_assetId: string): Promise<unknown> => ({}));
const sample = (bufferId: number) => ({ assetId: `sample-${bufferId}`, bufferId });
const register = async () => "registered";

afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
});

it("takes samples back until the host lets them go, and five times at most", async () => {
  vi.useFakeTimers();
  const leases = new AudioAnalysisLeaseTracker(unregister);
  const token = leases.open(1);
  await Promise.all([1, 2, 3].map((id) => leases.register(1, token, sample(id), register)));
  // An `unknown_asset` counts as released, so of the three samples only `sample-1` stays behind.
  unregister.mockImplementation(async (assetId) => {
    if (assetId === "sample-1") throw new AudioSidecarError("timeout", "late");
    if (assetId === "sample-2") throw new AudioSidecarError("unknown_asset", "gone already");
  });
  await expect(leases.close(1, token)).rejects.toMatchObject({
    code: "analysis_lease_cleanup_failed",
    message: "Audio analysis cleanup failed for 1 registration(s).",
  });
  expect(unregister.mock.calls.flat()).toEqual(["sample-3", "sample-2", "sample-1"]);

  // Three calls came from the first close. Each retry asks for `sample-1` alone and adds one,
  // exactly when its delay is over: the fourth call at 100 ms, the fifth 200 ms later.
  for (const [retries, delay] of [100, 200, 400, 800, 1600].entries()) {
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(unregister).toHaveBeenCalledTimes(3 + retries);
    await vi.advanceTimersByTimeAsync(1);
  }
  // 3 + 5 calls, and no sixth retry in a whole minute. An explicit close still works after that.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(unregister).toHaveBeenCalledTimes(8);
  unregister.mockResolvedValue({});
  expect(await leases.close(1, token)).toEqual({ released: 1 });
});

it("keeps a sample's ids until its lease is closed, whosever it is", async () => {
  const leases = new AudioAnalysisLeaseTracker(unregister);
  const [token, others] = [leases.open(1), leases.open(2)];
  const registration = Promise.withResolvers<never>();
  const failing = leases.register(1, token, sample(1), () => registration.promise);
  const collision = { code: "analysis_lease_collision" };
  // The asset id differs, so the buffer id alone is enough for the collision.
  await expect(leases.register(2, others, { ...sample(1), assetId: "x" }, register)).rejects.toMatchObject(collision);
  await expect(leases.register(2, token, sample(2), register)).rejects.toMatchObject({
    code: "analysis_lease_invalid",
  });
  expect(await leases.close(2, token)).toEqual({ released: 0 });

  const closing = [leases.close(1, token), leases.close(1, token)];
  await expect(leases.register(1, token, sample(2), register)).rejects.toMatchObject({ code: "analysis_lease_closed" });
  // Cleanup waits for the pending registration before it asks the host for anything.
  expect(unregister).not.toHaveBeenCalled();
  registration.reject(new Error("no such file"));
  await expect(failing).rejects.toThrow("no such file");
  // The failed registration is counted as released all the same, and both closes get the one
  // outcome.
  expect(await Promise.all(closing)).toEqual([{ released: 1 }, { released: 1 }]);
  await leases.register(2, others, sample(1), register);
});
