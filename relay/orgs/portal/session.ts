import { inviteCode } from "#crypto/identity/invite-code.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { PageError } from "../../pages/page-service.ts";
import { Service } from "./service.ts";

interface Admission {
  readonly id: string;
  readonly name: string;
  readonly box: string;
  readonly eph: string;
  /** When the session ends. */
  readonly until: number;
}

export type Rules = Readonly<Record<string, unknown>>;

interface Listed {
  readonly m: string;
  readonly role: string;
  readonly label?: string;
  readonly entry?: string;
  readonly joined: number;
  readonly leaving: boolean;
}

export interface Person {
  readonly mark: string;
  readonly name: string;
  readonly handle: string | undefined;
  readonly isAdmin: boolean;
  /** Tells apart those who share a name, as when somebody has lost their account and joined again. */
  readonly joined: number;
  /** Somebody has asked already that they are removed. */
  readonly leaving: boolean;
}

const lookEvery = 1000;

/** What the page may do for as long as its admin has let it in. It opens and seals all texts by itself. */
export class Session {
  private constructor(
    private readonly service: Service,
    readonly org: Admission,
    private readonly directoryKey: Uint8Array,
  ) {}

  /** Shows codes until an admin lets the page in by one of them. */
  static async begin(show: (code: string) => void, failed: (error?: unknown) => void): Promise<Session> {
    const service = new Service();
    for (;;) {
      const keys = x25519Pair();
      const code = orgSeal.portalCode(keys.pub);
      try {
        await service.signIn(b64u(keys.pub));
        show(code);
        failed();
        const org = await admitted(service, failed);
        const directoryKey = org && orgSeal.openOnPage(org, keys.secret, org.id, code);
        if (org && directoryKey) return new Session(service, org, directoryKey);
      } catch (error) {
        failed(error);
        await pause();
      }
    }
  }

  async look(): Promise<{ people: Person[]; rules: Rules; proposed: boolean }> {
    const found = await this.service.ask<{
      people: Listed[];
      policy?: Rules;
      preset?: Rules;
      proposed: boolean;
    }>("GET", "/people");
    const people = found.people.map((one) => this.#person(one));
    return { people, rules: found.policy ?? found.preset ?? {}, proposed: found.proposed };
  }

  /** Gives the code. The relay only learns its hash. */
  async invite(name: string, role: string): Promise<string> {
    const { directoryKey: key, org } = this;
    const code = inviteCode.newCode();
    await this.service.ask("POST", "/codes", {
      h: orgSeal.codeHex(code),
      role,
      label: orgSeal.seal(key, org.id, "label", name),
      key: orgSeal.wrapKey(key, code, org.id),
    });
    return code;
  }

  async askToRemove(member: string): Promise<void> {
    await this.service.ask("POST", "/removals", { member });
  }

  async propose(rules: Rules, storage: Rules | undefined): Promise<void> {
    const bt = storage && orgSeal.seal(this.directoryKey, this.org.id, "backup", JSON.stringify(storage));
    await this.service.ask("POST", "/rules", { ...rules, ...(bt && { bt }) });
  }

  /** The storage that these rules name. */
  storageOf({ bt }: Rules): Rules {
    const text = orgSeal.open(this.directoryKey, this.org.id, "backup", typeof bt === "string" ? bt : "");
    return readObject(text);
  }

  async end(): Promise<void> {
    await this.service.ask("DELETE", "");
  }

  #person({ entry, joined, label, leaving, m, role }: Listed): Person {
    const { directoryKey: key, org } = this;
    const { h } = readObject(orgSeal.open(key, org.id, "entry", entry));
    const handle = typeof h === "string" && h ? `:${h}` : undefined;
    const name = orgSeal.open(key, org.id, "label", label) || handle || "A member";
    return { mark: m, name, handle, isAdmin: role === "admin", joined, leaving };
  }
}

/** Nothing once the code has run out. */
async function admitted(service: Service, failed: (error?: unknown) => void): Promise<Admission | undefined> {
  for (;;) {
    await pause();
    try {
      const answer = await service.ask<Admission | { waiting: true }>("GET", "");
      failed();
      if (!("waiting" in answer)) return answer;
    } catch (error) {
      if (error instanceof PageError && error.code === "signed_out") return undefined;
      failed(error);
    }
  }
}

function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, lookEvery));
}

/** Members write some of these texts, and may write anything. */
function readObject(text: string | undefined): Rules {
  try {
    return Object(JSON.parse(text ?? "{}"));
  } catch {
    return {};
  }
}
