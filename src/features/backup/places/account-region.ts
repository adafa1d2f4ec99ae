import { Family } from "#core/family.ts";
import { errorKind } from "#platform/log-text.ts";

/** Where the law of the account's country has its data kept: "eu" or "in". Backups in our own cloud follow it. */
export class AccountRegion extends Family {
  /** Nothing before it is known. */
  accountDataRegion: string | undefined;

  override async load(): Promise<void> {
    const { relayAccountId, secureStore } = this.app;
    this.accountDataRegion = await secureStore.readDataRegion(relayAccountId);
    await this.app.backups.cloud.pinCloudRegion();
  }

  override joined(): void {
    if (!this.accountDataRegion) void this.resolveDataRegion();
  }

  override accountForgotten(): void {
    this.accountDataRegion = undefined;
  }

  /** Asks the relay, unless that was learnt before. Never fails. */
  async resolveDataRegion(): Promise<string | undefined> {
    const { ended, log, relayAccountId, secureStore } = this.app;
    if (!relayAccountId) return this.accountDataRegion;
    try {
      this.accountDataRegion = await secureStore.readDataRegion(relayAccountId);
      if (!this.accountDataRegion && (await secureStore.token.read())) await this.#learn(relayAccountId);
      await this.app.backups.cloud.pinCloudRegion();
    } catch (error) {
      if (!ended.aborted) log("backup", "data_region_fail", { e: errorKind(error) });
    }
    return this.accountDataRegion;
  }

  async #learn(accountId: string): Promise<void> {
    const { discovery, log, relay, secureStore } = this.app;
    const region = (await relay.dataRegion()) ?? (await this.#tag());
    // Another account may have taken the slot meanwhile.
    if (!region || this.app.relayAccountId !== accountId) return;
    this.accountDataRegion = region;
    await secureStore.saveDataRegion(accountId, region);
    log("backup", "data_region", { r: region });
    if (region === "in") void discovery.verify.refreshNumberVerify("region", { force: true });
    this.app.changed();
  }

  /** The relay knows none yet: it is told the one that suits this connection, and says which is in force. */
  async #tag(): Promise<string | undefined> {
    const suggested = await this.app.relay.acdRegion();
    return suggested && this.app.relay.tagDataRegion(suggested);
  }
}
