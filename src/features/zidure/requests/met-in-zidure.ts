import { Family } from "#core/family.ts";
import { asMap, asText } from "#core/json.ts";
import type { Conversation } from "#records/conversation.ts";

/** Whom of their contacts the user has met on the public side, and under which name. */
export class MetInZidure extends Family {
  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (accountId) this.app.rows.echoHandles.delete(accountId);
  }

  isEchoesHandle({ contact, group }: Conversation): boolean {
    return !group && this.echoesNameOf(contact.accountId) !== undefined;
  }

  echoesNameOf(account: string | undefined): string | undefined {
    return account === undefined ? undefined : this.app.rows.echoHandles.get(account);
  }

  markFromEchoes(account: string, name: string): void {
    if (!name || !this.app.rows.echoHandles.set(account, name)) return;
    this.app.log("echo", "handle_from_echoes");
    this.app.changed();
  }

  /** Adds those of a backup. */
  async restore(stored: unknown): Promise<void> {
    const { rows } = this.app;
    for (const [account, name] of asMap(stored, asText))
      if (name && !rows.echoHandles.has(account)) rows.echoHandles.set(account, echoNameNow(name));
    await rows.saved();
  }
}

/** Earlier versions wrote "::ana" for "@ana". Communities have three colons. */
export function echoNameNow(name: string): string {
  return name.replace(/^::(?!:)/, "@");
}
