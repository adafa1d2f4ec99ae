/*
 * Gives tests an account that can encrypt to and decrypt from others directly, without contacts or
 * chats. A `Person` keeps its identity and id outside the phone's application, and lends them to
 * it. `begin` has to come before `write` and `read`, which go through the sessions of the
 * application.
 */
import { fromUtf8, utf8 } from "../src/crypto/encoding.ts";
import { VelmuraIdentity } from "../src/crypto/identity.ts";
import { historyKey } from "./history.ts";
import { type Phone, phones } from "./phone.ts";

/** An account without anything around it. */
export class Person {
  readonly identity = VelmuraIdentity.generate();
  id = "";

  constructor(readonly phone: Phone) {}

  /**
   * Looked up anew each time, since a restarted phone has another application.
   */
  get app() {
    return this.phone.app;
  }

  async begin(): Promise<void> {
    const { accountId, token } = await this.app.relay.register(this.identity.buildRegistrationBundle());
    await this.app.secureStore.token.save(token);
    this.id = accountId;
    await this.comeBack();
  }

  /**
   * Also for after a restart, when the new application has neither an open history nor this
   * identity.
   */
  async comeBack(): Promise<void> {
    await this.app.messageStore.open(historyKey, this.app.clock.now());
    Object.assign(this.app, { identity: this.identity, relayAccountId: this.id });
  }

  async write(to: Person, text: string): Promise<string> {
    return (await this.app.sessions.ratchetEncrypt(to.id, utf8(text))) ?? "";
  }

  /** The text, or why there is none. */
  async read(from: Person, envelope: string): Promise<string> {
    const { body, why } = await this.app.sessions.ratchetDecrypt(from.id, envelope);
    return body ? fromUtf8(body) : why;
  }
}

/** People who don't know each other yet. */
export async function people(count: 2): Promise<[Person, Person]>;
export async function people(count: 3): Promise<[Person, Person, Person]>;
export async function people(count: number): Promise<Person[]> {
  const found = (await phones(count)).map((phone) => new Person(phone));
  for (const person of found) await person.begin();
  return found;
}
