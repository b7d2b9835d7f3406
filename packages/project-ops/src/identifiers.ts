/*
 * Schemas that check ids, versions and the fixed sets of kinds where data comes in as unknown
 * values.
 */
import { AUTOMATION_RECORDING_MODES, stableIdSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { entityVersion } from "./clocks.ts";
import { wholeNumber } from "./fields.ts";

/** Of any version: ids made by older programs and by databases are kept. */
export const uuidSchema = z.guid();
export const automationLaneIdSchema = stableIdSchema;
export const effectInstanceIdSchema = stableIdSchema;
/**
 * Must not be empty, and may have at most 128 characters.
 */
export const clientOpIdSchema = z.string().min(1).max(128);
/**
 * Zero is a valid version; parsing also turns the plain number into an EntityVersion.
 */
export const entityVersionSchema = wholeNumber.min(0).transform(entityVersion);

export const deviceKindSchema = z.enum(["synth", "sampler", "drums"]);
export const trackKindSchema = z.enum(["midi", "audio"]);
export const automationRecordingModeSchema = z.enum(AUTOMATION_RECORDING_MODES);
