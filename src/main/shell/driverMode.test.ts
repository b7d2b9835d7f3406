/*
 * Checks what the driver switches answer and what they leave in the environment for child
 * processes, in packaged and development builds.
 */
import { expect, it } from "vitest";
import { configureDriverMode, configureFeatureFlagOverride } from "./driverMode.ts";

/**
 * The spaces show that only the answer is trimmed, and "yes" shows that the mute switch is set
 * anew.
 */
const GIVEN = {
  RAVO_DRIVER_MODE: "1",
  RAVO_DRIVER_HIDDEN: "1",
  RAVO_AUDIO_HOST_OUTPUT_MUTED: "yes",
  RAVO_FEATURE_FLAGS: " clips-view ",
};

it("gives development switches no hold on a build for users, nor on the processes that it starts", () => {
  // A copy, because the functions delete from what they are given.
  const environment: NodeJS.ProcessEnv = { ...GIVEN };
  expect(configureDriverMode(true, environment)).toEqual({ enabled: false, hidden: false });
  expect(configureFeatureFlagOverride(true, environment)).toBe("");
  expect(environment).toEqual({});
});

it("mutes the audio host of a hidden studio only", () => {
  const environment: NodeJS.ProcessEnv = { ...GIVEN };
  expect(configureDriverMode(false, environment)).toEqual({ enabled: true, hidden: true });
  expect(configureFeatureFlagOverride(false, environment)).toBe("clips-view");
  expect(environment).toEqual({
    RAVO_DRIVER_HIDDEN: "1",
    RAVO_AUDIO_HOST_OUTPUT_MUTED: "1",
    RAVO_FEATURE_FLAGS: " clips-view ",
  });
  // Only "1" counts, so "true" hides nothing and the mute switch goes, too.
  const shown: NodeJS.ProcessEnv = { ...GIVEN, RAVO_DRIVER_HIDDEN: "true" };
  expect(configureDriverMode(false, shown)).toEqual({ enabled: true, hidden: false });
  expect(shown).toEqual({ RAVO_FEATURE_FLAGS: " clips-view " });
});
