import type { Secrets } from "#platform/platform.ts";
import { globalKey } from "./key-scope.ts";

type GlobalName =
  | "accounts"
  | "active_slot"
  | "signed_in"
  | "leaving"
  | "org_pending"
  | "fresh_start_notice"
  | "ab_owner"
  /** What the key ring hasn't given up yet of accounts that were deleted. */
  | "vault_owed";

/** The few values that all accounts of this computer share. */
export class GlobalStore {
  constructor(
    private readonly secrets: Secrets,
    private readonly flavour: string,
  ) {}

  read(name: GlobalName): Promise<string | undefined> {
    return this.secrets.read(globalKey(this.flavour, name));
  }

  /** Writing `undefined` deletes the value. */
  write(name: GlobalName, text: string | undefined): Promise<void> {
    const key = globalKey(this.flavour, name);
    return text === undefined ? this.secrets.remove(key) : this.secrets.write(key, text);
  }
}
