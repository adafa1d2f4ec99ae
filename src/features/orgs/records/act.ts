import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";

/** Something that the portal asks of the organisation's admins. */
export interface OrgAct {
  readonly id: string;
  /** "offboard" to remove a member, "policy" for new rules. */
  readonly kind: string;
  readonly body: Readonly<Record<string, unknown>>;
  /** The body as it came: this very text is what an admin signs. */
  readonly text: string;
}

/** Nothing for what can't be read. */
export function readAct(item: unknown): OrgAct | undefined {
  return orNone(() => {
    const act = new JsonObject(item);
    act.numberOrNone("at");
    const text = act.textOrNone("body") ?? "{}";
    return {
      id: act.text("id"),
      kind: act.text("kind"),
      body: new JsonObject(JSON.parse(text)).fields,
      text,
    };
  });
}
