import type { Vault } from "../../credentials.ts";
import { keyRing, ringEntry } from "./key-ring.ts";

/** A fixed name, since a new installation has to find them without any file of the old one. */
const service = "Velmura accounts";

export const keyRingVault: Vault = {
  async put(name, text) {
    await (await ringEntry(service, name)).setPassword(text);
    return true;
  },
  async all() {
    const { findCredentialsAsync } = await keyRing();
    return (await findCredentialsAsync(service)).map(({ password }) => password);
  },
  async remove(name) {
    await (await ringEntry(service, name)).deleteCredential();
  },
};

export const noVault: Vault = { put: async () => false, all: async () => [], remove: async () => {} };
