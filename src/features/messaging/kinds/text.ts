/*
 * Describes the plain text message, with its link card, its edits and its forwarding. Each field
 * of the schema has a fallback, so a value that doesn't fit costs that field and not the message:
 * a `text` of 5 is read as "".
 */
import * as v from "valibot";
import { forwardHopsOfWire } from "#records/forward-hops.ts";
import { textBody } from "../sending/wire-body.ts";
import type { MessageKind } from "./kind.ts";
import { flag, linkCard, maybe, time } from "./wire-fields.ts";

export const text: MessageKind = {
  read: {
    key: "text",
    schema: v.pipe(
      v.object({
        text: v.fallback(v.string(), ""),
        ets: maybe(time),
        vo: flag,
        lp: maybe(linkCard),
        fwd: flag,
        fwdn: maybe(v.number()),
      }),
      v.transform((body) => ({
        text: body.text,
        edited: body.ets !== undefined,
        viewOnce: body.vo,
        forwardHops: forwardHopsOfWire(body),
        // The card would give away what is to be seen only once.
        linkPreview: body.vo ? undefined : body.lp,
      })),
    ),
    notice: ({ text }) => text,
  },
  write: (message, { sender, ttl }) => textBody(message, sender, ttl),
  text: "written",
  preview: ({ text }) => text,
  // A text of nothing but blanks is quoted by the host of its link card, if it has one.
  quote: ({ linkPreview, text }) => {
    if (text.trim()) return text;
    return linkPreview ? `Link ${linkPreview.host}` : "message";
  },
  thumb: ({ linkPreview }) => linkPreview?.image,
  transcript: ({ text }) => text,
  copy: "text",
  reportedAs: "text",
  provable: true,
};
