import { z } from "zod";

// The page's policy forbids code made from text, which zod would otherwise try at its first schema.
z.config({ jitless: true });
