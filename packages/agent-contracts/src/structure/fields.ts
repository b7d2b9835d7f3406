import { z } from "zod";
import { wholeNumber } from "../bounds.ts";

/** The version that an inspection gave for the track or clip that a call changes. */
export const expectedVersionSchema = wholeNumber.min(0);

export const nonnegativeFiniteBeatSchema = z.number().min(0);

export const positiveFiniteBeatSchema = z.number().positive();

export const finiteNumberSchema = z.number();

/** Passed on as it came, with the blanks around it. */
export const displayNameSchema = z
  .string()
  .refine((name) => name.trim() !== "", "display name must be non-empty after trim")
  .meta({ pattern: "\\S" });
