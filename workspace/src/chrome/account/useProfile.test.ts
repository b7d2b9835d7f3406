/*
 * Plays through the profile cache with answers that the test releases by hand, so that it decides
 * which request ends first. The steps build on each other, because the cache is shared by the
 * module: one user's profile is loaded, kept, replaced by another's and at last lost to a failed
 * request.
 */
import type { ProfileRow } from "@corvane/api-contracts";
import { AgentApiService, createAgentApiService } from "@corvane/page/api";
import { expect, it, vi } from "vitest";
import { forgetProfile, knownProfile, loadProfile } from "./useProfile.ts";

it("shows a profile to its own user alone, and none that comes late or can't be read", async () => {
  createAgentApiService("http://service.localhost", () => null);
  // One open promise for each request, in the order of asking.
  const answers: PromiseWithResolvers<{ profile: ProfileRow | null }>[] = [];
  const ask = vi.spyOn(AgentApiService.prototype, "getProfile").mockImplementation(() => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  });
  const load = async (userId: string) => {
    const stop = loadProfile(userId);
    // loadProfile reaches the service in a later microtask, so this count doesn't include its call
    // yet.
    const asked = ask.mock.calls.length + 1;
    await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(asked));
    return { stop, answer: answers.at(-1)! };
  };
  const [mara, omer] = ["Mara", "Ömer"].map((full_name) => ({ full_name, avatar_url: null }));

  const first = await load("mara");
  first.answer.resolve({ profile: mara! });
  await vi.waitFor(() => expect(knownProfile("mara")).toEqual(mara));
  first.stop();

  // Made anew, the menu shows at once what is known, and asks again.
  const late = await load("mara");
  expect([knownProfile("mara"), knownProfile("omer")]).toEqual([mara, null]);
  late.stop();
  const second = await load("omer");
  second.answer.resolve({ profile: omer! });
  await vi.waitFor(() => expect(knownProfile("omer")).toEqual(omer));
  late.answer.resolve({ profile: mara! });
  // Lets the waiting promise callbacks run first; without it a wrong write by the late answer
  // would go unnoticed.
  await new Promise((resolve) => setImmediate(resolve));
  expect([knownProfile("mara"), knownProfile("omer")]).toEqual([null, omer]);
  second.stop();

  const unread = await load("omer");
  unread.answer.reject(new Error("Not found"));
  await vi.waitFor(() => expect(knownProfile("omer")).toBeNull());
  forgetProfile();
  // The emptied cache has null as its user too, so this matches and gives the null profile.
  expect(knownProfile(null)).toBeNull();
});
