/*
 * Defines the sections of the data screen, with their wording, and sorts items into them. Each
 * item is first tested against the sieve of scope, picker request and search, and then lands in
 * the one section that its kind maps to. The types tie the tables together: a new section without
 * wording, or a new kind without a section, fails the type check.
 */
import type { DataItem } from "#records/cards/data-item.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";

/** The sections that a picker can offer, in its order. */
export const dataTabs = ["media", "voice", "docs"] as const;
export type DataTab = (typeof dataTabs)[number];
/**
 * Links stand apart from the tabs, so a picker's request can't name them.
 */
export type Section = DataTab | "links";

interface SectionLook {
  readonly label: string;
  readonly icon: IconName;
  /** As in "Delete this doc?" */
  readonly noun: string;
  /** As in "Sent Docs" */
  readonly plural: string;
  readonly empty: string;
  /** What "Delete Everything" asks, of one item and of several. */
  readonly nuke: Readonly<Record<"title" | "one" | "several", string>>;
}

/**
 * In these texts, {0} is the place for the number of items, and "\n" marks a line break.
 */
export const sections: Record<Section, SectionLook> = {
  media: {
    label: "Media",
    icon: "photoLibrary",
    noun: "media",
    plural: "Media",
    empty: "Photos and videos you send\nor receive will appear here.",
    nuke: {
      title: "Delete everything in Media?",
      one: "The 1 photo or video listed in Media goes from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
      several:
        "All {0} photos and videos listed in Media go from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
    },
  },
  docs: {
    label: "Docs",
    icon: "description",
    noun: "doc",
    plural: "Docs",
    empty: "Documents and files you share\nwill appear here.",
    nuke: {
      title: "Delete everything in Docs?",
      one: "The 1 document listed in Docs goes from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
      several:
        "All {0} documents listed in Docs go from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
    },
  },
  voice: {
    label: "Voice",
    icon: "mic",
    noun: "voice",
    plural: "Voice notes",
    empty: "Voice notes you exchange\nwill appear here.",
    nuke: {
      title: "Delete everything in Voice?",
      one: "The 1 voice note listed in Voice goes from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
      several:
        "All {0} voice notes listed in Voice go from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
    },
  },
  links: {
    label: "Links",
    icon: "link",
    noun: "link",
    plural: "Links",
    empty: "Links you send or receive\nwill appear here.",
    nuke: {
      title: "Delete everything in Links?",
      one: "The 1 message carrying a link listed in Links goes from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
      several:
        "All {0} messages carrying the links listed in Links go from THIS device. The other people keep their copies. Nothing in the other sections is touched. This cannot be undone.",
    },
  },
};

/**
 * Photos and videos share a section, which is why a picker needs `mediaOnly` to tell them apart.
 */
const sectionOfKind = {
  image: "media",
  video: "media",
  file: "docs",
  voice: "voice",
  link: "links",
} as const satisfies Record<DataItem["kind"], Section>;

/** What a picker offers. */
export interface DataPickRequest {
  /**
   * Sifting ignores the tabs, so the lists of sections outside them are filled too.
   */
  readonly tabs: readonly DataTab[];
  readonly initial: DataTab;
  /** Leaves out the photos, or the videos. */
  readonly mediaOnly?: "image" | "video" | undefined;
  /** Without it, the first pick ends the picker. */
  readonly multi: boolean;
}

interface Sieve {
  /** The id of the only chat to show. */
  readonly scope?: string | undefined;
  /** Trimmed, and in lower case. */
  readonly query: string;
  /** The chats whose names hold the query. */
  readonly named: ReadonlySet<string>;
  readonly request?: DataPickRequest | undefined;
}

/** What each section lists, in the order of `items`. */
export function sift(items: readonly DataItem[], sieve: Sieve): Record<Section, DataItem[]> {
  // New arrays are made on each call, so a caller that compares lists by identity has to keep the
  // result.
  const lists: Record<Section, DataItem[]> = { media: [], docs: [], voice: [], links: [] };
  for (const item of items) if (passes(item, sieve)) lists[sectionOfKind[item.kind]].push(item);
  return lists;
}

function passes(item: DataItem, { named, query, request, scope }: Sieve): boolean {
  const { chat, forwardable, isReference, kind, text, title } = item;
  // Without a scope, references are left out and other items of every chat may pass. With one,
  // only that chat counts, and its references are let in.
  if (scope === undefined ? isReference : chat !== scope) return false;
  // A picker offers only what may be forwarded.
  if (request && !forwardable) return false;
  // This limit touches the media section alone: with "image", a video is dropped but a document
  // stays.
  if (request?.mediaOnly && sectionOfKind[kind] === "media" && kind !== request.mediaOnly) return false;
  // An empty query lets everything through. Otherwise one hit is enough, in the chat's name, the
  // title or the text. The comparison is exact, so the query must already be in lower case, and
  // "plan" finds "Plan.pdf" only through a title kept in lower case.
  return !query || named.has(chat) || title.includes(query) || text.includes(query);
}
