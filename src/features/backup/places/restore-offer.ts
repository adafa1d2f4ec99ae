import { Family } from "#core/family.ts";

/** What a person who came back with their words is asked and told until they have answered. */
export class RestoreOffer extends Family {
  /** Before all else, they are to say whether a backup is restored. */
  restoreOfferDue = false;
  /** The user has begun without a backup, and the list of chats says why there are none. */
  postRestoreNotice = false;

  override async load(): Promise<void> {
    const { postRestoreNotice, restoreOfferDue } = this.app.secureStore;
    this.restoreOfferDue = await restoreOfferDue.read();
    this.postRestoreNotice = await postRestoreNotice.read();
  }

  /** Takes the offer back: whoever came back here went no further, and somebody else may begin. */
  override accountForgotten(): Promise<void> {
    return this.setRestoreOfferDue(false);
  }

  async setRestoreOfferDue(due: boolean): Promise<void> {
    this.restoreOfferDue = due;
    this.app.changed();
    await this.app.secureStore.restoreOfferDue.keep(due);
  }

  /** The user has restored one, or begins without. */
  async answer(restored: boolean): Promise<void> {
    if (!restored) await this.markPostRestoreNotice();
    await this.setRestoreOfferDue(false);
    this.app.backups.schedule.backupTickNow();
  }

  /** Whoever restored from Velmura's own cloud is backed up there from now on, unless they have chosen other places, or none. */
  async goOnInCloud(): Promise<void> {
    const { cloud, orgRule, places, schedule } = this.app.backups;
    if (orgRule.note || places.backupPlaces.length > 0 || schedule.lastBackupAt !== undefined) return;
    await places.addBackupPlace("cloud", { region: cloud.defaultCloudRegion });
    await schedule.planWeekly();
  }

  async markPostRestoreNotice(): Promise<void> {
    this.app.log("ui", "restore_notice_shown");
    await this.#setNotice(true);
  }

  async dismissPostRestoreNotice(): Promise<void> {
    this.app.log("ui", "restore_notice_dismissed");
    await this.#setNotice(false);
  }

  async #setNotice(shown: boolean): Promise<void> {
    this.postRestoreNotice = shown;
    this.app.changed();
    await this.app.secureStore.postRestoreNotice.keep(shown);
  }
}
