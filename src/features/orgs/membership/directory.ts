import { Family } from "#core/family.ts";
import { asObject, asObjects } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { Pace } from "#core/pace.ts";
import { Rounds } from "#core/serial.ts";
import { logError } from "#platform/log-error.ts";
import { errorKind } from "#platform/log-text.ts";
import { type OrgAct, readAct } from "../records/act.ts";
import { type OnlyThing, onlyWith } from "../records/only-with.ts";
import { type OrgPerson, readFormerPerson, readPerson } from "../records/person.ts";
import { noAnswer, refusalCode, whyNot } from "./refusals.ts";
import { orgRequests } from "./requests.ts";

/** What the organisation tells its members: its people, its rules, and what it asks of its admins. */
export class OrgDirectory extends Family {
  people: readonly OrgPerson[] = [];
  /** People who have left the organisation. Only admins are told. */
  leftPeople: readonly OrgPerson[] = [];
  acts: readonly OrgAct[] = [];
  /** An admin has signed the rules. Before that, those hold with which every organisation starts. */
  hasPolicy = false;
  /** One at a time: two could each make a key for the backups, and keep one and hand over the other. */
  readonly #refreshes = new Rounds(() => this.#refresh());

  override joined(): void {
    if (this.app.orgs.isWorkAccount) this.refreshSoon();
  }

  override storeClosed(): void {
    this.people = [];
    this.leftPeople = [];
    this.acts = [];
  }

  personFor(mark: string): OrgPerson | undefined {
    return this.people.find((person) => person.mark === mark);
  }

  /** Asks the organisation for all of it, and does what follows from that. Gives why it didn't work. */
  refresh(): Promise<string | undefined> {
    return this.#refreshes.run();
  }

  /** For those who don't wait for the answer. */
  refreshSoon(): void {
    void this.app.aside("org_refresh_fail", this.refresh());
  }

  /** What the organisation has from this admin alone, as it was last heard. */
  onlyWith(mark: string | undefined): readonly OnlyThing[] {
    return onlyWith(mark, this);
  }

  actAnswered({ id }: OrgAct): void {
    this.acts = this.acts.filter((act) => act.id !== id);
  }

  /** Notes to whom this device has just handed the key to the backups. */
  keyHandedTo(marks: ReadonlyMap<string, string>): void {
    this.people = this.people.map((one) => (marks.has(one.mark) ? { ...one, wrapped: true } : one));
  }

  async #refresh(): Promise<string | undefined> {
    const { ending, membership, service } = this.app.orgs;
    if (!membership) return undefined;
    const by = service.signerFor(membership.id);
    if (!by) return noAnswer;
    try {
      await this.#take(new JsonObject(await service.ask(orgRequests.directory(by))));
    } catch (error) {
      if (this.app.ended.aborted) return noAnswer;
      const code = refusalCode(error);
      if (code !== undefined) ending.noteDate({ isOff: code === "stale" });
      await (code === "offboarded" ? ending.offboarded() : ending.leaseCheck());
      return whyNot(this.app, error);
    }
    ending.heard();
    this.app.orgs.orgChanged();
    return undefined;
  }

  async #take(answer: JsonObject): Promise<void> {
    const { clock, log, orgs } = this.app;
    const org = answer.objectOrNone("org") ?? new JsonObject({});
    const policy = asObject(org.get("policy"));
    const rules = policy ?? asObject(org.get("preset")) ?? {};
    await orgs.amend({ seen: clock.now(), rules, ...leaseIn(rules.lease_days) });
    this.hasPolicy = policy !== undefined;

    const people = await this.#readAll(answer.listOrNone("members"), readPerson);
    const leftPeople = await this.#readAll(answer.listOrNone("left"), readFormerPerson);
    // The lock may have closed meanwhile, and nothing of them is kept behind it.
    if (!this.app.identity) return;
    this.people = people;
    this.leftPeople = leftPeople;
    this.acts = (answer.listOrNone("acts") ?? []).map(readAct).filter((act) => act !== undefined);
    const me = answer.objectOrNone("me") ?? new JsonObject({});
    const peers = people.flatMap(({ accountId }) => accountId || []);
    const role = this.personFor(orgs.myMark64 ?? "")?.role;
    await orgs.amend({ peers, escrowed: me.get("escrowed") === true, ...(role && { role }) });
    try {
      await orgs.duties.run(org, me);
    } catch (error) {
      if (this.app.ended.aborted) return;
      log("org", "org_backup_duty_fail", { e: errorKind(error) });
      logError(log, "org_duty", error);
    } finally {
      // Nor is the organisation's key.
      if (!this.app.identity) orgs.duties.storeClosed();
    }
    if (this.app.identity) await orgs.amend({ only: this.onlyWith(orgs.myMark64) });
  }

  /** Reads all people in pieces: an organisation may have thousands, each with texts to open, and the window has to stay alive. */
  async #readAll(items: unknown, read: typeof readPerson): Promise<OrgPerson[]> {
    const { membership } = this.app.orgs;
    if (!membership) return [];
    const pace = new Pace(this.app.clock);
    const people: OrgPerson[] = [];
    for (const item of asObjects(items)) {
      await pace.turn();
      people.push(read(item, membership));
    }
    return people;
  }
}

/** Nothing for a lease that no organisation may have. */
function leaseIn(days: unknown): { leaseDays?: number } {
  const whole = typeof days === "number" ? Math.trunc(days) : 0;
  return whole >= 1 && whole <= 365 ? { leaseDays: whole } : {};
}
