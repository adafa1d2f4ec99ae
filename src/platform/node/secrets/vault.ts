import type { Vault } from "../../credentials.ts";
import { ringEntry } from "./machine-key.ts";

/** A fixed name, since a new installation has to find it without any file of the old one. */
const entry = () => ringEntry("seed-vault");

export const keyRingVault: Vault = {
  async put(text) {
    await (await entry()).setPassword(text);
    return true;
  },
  peek: async () => (await (await entry()).getPassword()) ?? undefined,
  async clear() {
    await (await entry()).deleteCredential();
  },
};

export const noVault: Vault = { put: async () => false, peek: async () => undefined, clear: async () => {} };
