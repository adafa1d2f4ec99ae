import { orgPortalsOf } from "#build";
import { Family } from "#core/family.ts";
import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import { SerialByName } from "#core/serial.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { pathOf } from "#net/address.ts";
import type { OrgAct } from "../records/act.ts";
import type { OrgMembership } from "../records/membership.ts";
import type { OrgPerson } from "../records/person.ts";
import { noAnswer, refusalCode, refusalSentence, whyNot } from "./refusals.ts";
import { type OrgSigner, orgRequests } from "./requests.ts";

/** A page of the portal that waits to be let in. */
export interface OrgPortalAsk {
  readonly code: string;
  readonly origin: string;
  /** The page's own key. */
  readonly pub: Uint8Array;
}

type Outcome<Result> = Result | { readonly error: string };

interface Asking {
  readonly by: OrgSigner;
  readonly membership: OrgMembership;
}

/** What only an admin's own device can do, since it has the organisation's keys and signs for it. */
export class OrgAdmin extends Family {
  /** A second answer to the same request waits for the first, and finds it answered. */
  readonly #answers = new SerialByName();

  get isAdmin(): boolean {
    const { membership } = this.app.orgs;
    return membership?.role === "admin" && membership.state === "active";
  }

  /** Does or declines what the portal asks for. Gives why it didn't work. */
  answerAct(act: OrgAct, yes: boolean): Promise<string | undefined> {
    return this.#answers.run(act.id, () => this.#answer(act, yes));
  }

  async #answer(act: OrgAct, yes: boolean): Promise<string | undefined> {
    const { log, orgs } = this.app;
    const asking = this.#asking();
    if ("error" in asking) return asking.error;
    const { by } = asking;
    // Nobody can undo a removal, and another admin may have answered since.
    const tooLate = await this.#whyNotOpen(act);
    if (tooLate) return tooLate;
    try {
      if (yes && act.kind === "offboard") await this.#offboard(by, act);
      if (yes && act.kind === "policy") await orgs.service.ask(orgRequests.policy(by, act.text));
      // Whoever has just taken themselves out can't answer any more, and the service asks nobody else.
      const isOut = yes && act.kind === "offboard" && act.body.member === by.mark;
      if (!isOut) await this.#close(by, act, yes ? "done" : "declined");
    } catch (error) {
      orgs.directory.refreshSoon();
      return whyNot(this.app, error);
    }
    log("org", "org_act", { kind: act.kind, yes });
    orgs.directory.actAnswered(act);
    orgs.orgChanged();
    orgs.directory.refreshSoon();
    return undefined;
  }

  /** Gives why it can't be answered. */
  async #whyNotOpen(act: OrgAct): Promise<string | undefined> {
    const { directory } = this.app.orgs;
    const unheard = await directory.refresh();
    if (unheard || directory.acts.some(({ id }) => id === act.id)) return unheard;
    return refusalSentence(this.app, "no_act");
  }

  async #close(by: OrgSigner, act: OrgAct, state: "declined" | "done"): Promise<void> {
    try {
      await this.app.orgs.service.ask(orgRequests.act(by, act.id, state));
    } catch (error) {
      // Only the answer to that may have been lost.
      const isLost = whyNot(this.app, error) === noAnswer;
      if (!isLost || (await this.#whyNotOpen(act)) !== refusalSentence(this.app, "no_act")) throw error;
    }
  }

  /** Makes a code that brings a member's work account back on another device, with the key to its backups. */
  async makeRestoreCode(person: OrgPerson): Promise<Outcome<{ readonly code: string }>> {
    const { log, orgs } = this.app;
    const asking = this.#asking();
    if ("error" in asking) return asking;
    const { by, membership } = asking;
    const archiveKey = orgs.duties.archiveKeyOf(person);
    if (typeof archiveKey === "string") return { error: archiveKey };
    const code = inviteCode.newCode();
    const key = orgSeal.wrapRestore(membership.dirKey, archiveKey, code, membership.id);
    try {
      const made = { h: orgSeal.codeHex(code), role: "restore", for: person.mark, key } as const;
      await orgs.service.ask(orgRequests.codes(by, [made]));
    } catch (error) {
      return { error: whyNot(this.app, error) };
    }
    log("org", "org_restore_code");
    return { code };
  }

  /** Finds the page that shows this code, and makes sure that it is the portal. */
  async portalLookup(typed: string): Promise<Outcome<{ readonly ask: OrgPortalAsk }>> {
    const { orgs, program, zidure } = this.app;
    const asking = this.#asking();
    if ("error" in asking) return asking;
    const noPortal = { error: refusalSentence(this.app, "no_portal") };
    const code = orgSeal.portalCodeOf(typed);
    if (!code) return noPortal;
    try {
      const page = new JsonObject(await orgs.service.look(pathOf`/api/org/portal/pending/${code}`));
      const origin = page.textOrNone("origin") ?? "";
      const pub = orNone(() => unb64u(page.text("pub")));
      // The code is made from the page's key, so nobody can have the approval sealed for another page.
      if (pub?.length !== 32 || orgSeal.portalCode(pub) !== code) return noPortal;
      const isPortal = orgPortalsOf(program.build, zidure.access.serviceUrl).includes(origin);
      return isPortal ? { ask: { code, origin, pub } } : { error: refusalSentence(this.app, "not_portal") };
    } catch (error) {
      return { error: whyNot(this.app, error, { noCode: "no_portal" }) };
    }
  }

  /** Lets the page in, with the key of the directory. Gives why it didn't work. */
  async portalApprove({ code, origin, pub }: OrgPortalAsk): Promise<string | undefined> {
    const { log, orgs } = this.app;
    const asking = this.#asking();
    if ("error" in asking) return asking.error;
    const { by, membership } = asking;
    try {
      const sealed = orgSeal.sealToPage(membership.dirKey, pub, membership.id, code);
      await orgs.service.ask(orgRequests.portal(by, { ...sealed, code, origin }));
    } catch (error) {
      const problem = whyNot(this.app, error, { noCode: "no_portal" });
      if (problem !== noAnswer || !(await this.#isLetIn(code))) return problem;
    }
    log("org", "org_portal_in");
    return undefined;
  }

  /** Whether a page was let in although no answer came: one that is in doesn't wait any more. */
  async #isLetIn(code: string): Promise<boolean> {
    const page = await this.portalLookup(code);
    return "error" in page && page.error === refusalSentence(this.app, "no_portal");
  }

  async #offboard(by: OrgSigner, { body: { member } }: OrgAct): Promise<void> {
    try {
      await this.app.orgs.service.ask(orgRequests.offboard(by, typeof member === "string" ? member : ""));
    } catch (error) {
      // The person is out of the organisation already, which is what was asked for.
      if (refusalCode(error) !== "not_member") throw error;
    }
  }

  #asking(): Outcome<Asking> {
    const { membership, service } = this.app.orgs;
    if (membership?.role !== "admin") return { error: refusalSentence(this.app, "forbidden") };
    const by = service.signerFor(membership.id);
    return by ? { by, membership } : { error: noAnswer };
  }
}
