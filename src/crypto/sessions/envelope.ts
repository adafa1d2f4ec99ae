import { asText } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "../primitives/encoding.ts";
import { type RatchetMessage, readRatchetMessage } from "./ratchet-message.ts";

/** A message between two devices in their session. `read` parses it once and decrypts nothing. */
export class Envelope {
  private constructor(readonly fields: JsonObject) {}

  static read(text: string): Envelope {
    return new Envelope(new JsonObject(JSON.parse(fromUtf8(fromBase64(text)))));
  }

  static write(fields: object): string {
    return toBase64(utf8(JSON.stringify(fields)));
  }

  /** "pkm" for the one that starts a session, else "msg". */
  get type(): string {
    return this.fields.text("t");
  }

  /** The device that sent it, as it says. */
  get sdev(): string | undefined {
    return this.fields.textOrNone("sdev");
  }

  get message(): RatchetMessage {
    return readRatchetMessage(this.fields.get("msg"));
  }

  /** The sender's ephemeral key, which identifies one start of a session. */
  get prekeyEk(): string | undefined {
    return asText(this.fields.get("ek"));
  }

  /** The identity key that the sender claims. */
  get prekeyIk(): string | undefined {
    return asText(this.fields.get("ik"));
  }

  get prekeyVersion(): 1 | 2 {
    return this.fields.get("v") === 2 ? 2 : 1;
  }

  get prekeyHasPq(): boolean {
    return this.fields.get("pqct") !== undefined;
  }
}
