/*
 * Exposes the kept-text functions as the global `probe`, callable from outside.
 */
import { forgetText, keepText, restoreKeptTexts } from "../../keptTexts.ts";

Object.assign(globalThis, { probe: { forgetText, keepText, restoreKeptTexts } });
