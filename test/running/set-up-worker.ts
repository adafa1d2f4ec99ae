import "./reuse-threads.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";

// Tests make keys without a program around them, some while their file is loaded.
await loadSodium();
