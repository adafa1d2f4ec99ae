/*
 * Works out which buttons and rows the page of a chat offers, and with what words. `contactRows`
 * settles once whom the chat is about, then hands those facts to three lists of small functions,
 * each of which gives a row or something falsy. The falsy answers drop out and the rest keep their
 * order, so moving a function within its list moves its row. Nothing is stored or changed here:
 * the state is read from `app` during the call, and a later change shows only when the rows are
 * worked out again.
 */
import type { AppState } from "#core/hall.ts";
import type { MenuAction } from "#features/chat/menu/on-menu.ts";
import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import { type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { presenceSummary } from "../presence/presence-texts.ts";

/** Whom the page is about. */
interface Partner {
  app: AppState;
  conversation: Conversation;
  /** None for groups, notebooks and contacts that were added by name alone. */
  account: string | undefined;
  /** The account, but none for the official one either. */
  person: string | undefined;
  official: boolean;
  /** A person, or a group that hasn't ended. */
  canBeCalled: boolean;
}

/** A button or a row of the page. A tap closes the page with its key, and the conversation does the rest. */
export interface ContactRow {
  /**
   * Both states of a row share one key, as with Star and Unstar, so the key alone doesn't say
   * which of the two was on show.
   */
  key: MenuAction;
  icon: IconName;
  title: string;
  subtitle?: Words | undefined;
  /** For a row that shows whether something is on. */
  on?: boolean;
  /**
   * It goes with what a tap would do now, not with the key: Block has it, Unblock doesn't.
   */
  danger?: boolean;
}

/** Gives nothing where the row isn't offered. */
type Offer = (partner: Partner) => ContactRow | false | "" | undefined;

/** The buttons below the name. */
const actions: Offer[] = [
  ({ canBeCalled }) => canBeCalled && { key: "call_audio", icon: "call", title: "Audio" },
  ({ canBeCalled }) => canBeCalled && { key: "call_video", icon: "videocam", title: "Video" },
  ({ app, person }) =>
    person && app.cards.payments.upiOffered && { key: "pay", icon: "currencyRupee", title: "Request" },
  () => ({ key: "data", icon: "folder", title: "Data" }),
  ({ conversation }) => ({
    key: "search",
    icon: "search",
    title: isFocus(conversation.contact) ? "Search Reruv" : "Search",
  }),
];

/**
 * Which fact a row asks for decides who gets it. Rows that need `person` are missing for groups
 * and for the official account, while ringtone and mute need only `account` and so stay for the
 * official one. Where a title changes with the state, it names what the tap will do, not how
 * things are.
 */
const settings: Offer[] = [
  ({ app, conversation }) =>
    app.chatSettings.isStarred(conversation.contact.id)
      ? { key: "star", icon: "star", title: "Unstar" }
      : { key: "star", icon: "starOutline", title: "Star" },

  ({ official }) => !official && { key: "rename", icon: "edit", title: "Edit name" },

  ({ person }) => person && { key: "verify", icon: "verifiedUser", title: "Verify safety number" },

  ({ app, person }) =>
    person &&
    (app.protection.protectedByMe.has(person)
      ? { key: "protect", icon: "shield", title: "Enable Screen Shot" }
      : { key: "protect", icon: "shieldOutlined", title: "Disable Screen Shot" }),

  disappearRow,

  ({ account }) => account && { key: "ringtone", icon: "musicNote", title: "Ringtone" },

  ({ app, conversation, person }) =>
    person && {
      key: "chat_bg",
      icon: "wallpaper",
      title: "Chat background",
      subtitle: backgroundLine(app.media.chatPictures.chatPictureOf(conversation)),
    },

  ({ app, conversation, account }) =>
    account &&
    (app.chatSettings.isMutedChat(conversation.contact.id)
      ? { key: "mute", icon: "notificationsActive", title: "Unmute notifications" }
      : { key: "mute", icon: "notificationsOff", title: "Mute notifications" }),

  ({ app: { chatSettings, settings }, person }) =>
    person &&
    settings.safetyReceiverBlur && {
      key: "abuse_warn",
      icon: "shieldOutlined",
      title: "Warn about abusive messages",
      on: chatSettings.safetyWarnsIn(person),
    },

  deleteEditRow,

  galleryRow,

  ({ app, person }) =>
    person && {
      key: "presence",
      icon: "visibility",
      title: "Online & last seen",
      subtitle: presenceSummary(app, person),
    },

  ({ app: { circles }, conversation }) => {
    // Only a missing circle counts as none, so the name is compared with `undefined`. The subtitle
    // is worked out before it is known whether the chat may be in a circle at all; if not, the row
    // is dropped along with it.
    const name = circles.circleForContact(conversation.contact.id)?.name;
    const subtitle: Words = name === undefined ? "Not in a circle" : verbatim(name);
    return (
      circles.circleEligible(conversation) && {
        key: "circle",
        icon: "workspacesOutlined",
        title: "Circle",
        subtitle,
      }
    );
  },
];

/**
 * Clearing has no condition, so this card is never empty. Blocking and reporting need a person,
 * and deleting is withheld from the official account alone.
 */
const dangers: Offer[] = [
  ({ conversation }) => ({
    key: "clear",
    icon: "cleaningServices",
    title: isFocus(conversation.contact) ? "Clear Reruv" : "Clear chat",
  }),

  ({ app, person }) =>
    person &&
    (app.blocks.isBlocked(person)
      ? { key: "block", icon: "block", title: "Unblock" }
      : { key: "block", icon: "block", title: "Block", danger: true }),

  ({ person }) => person && { key: "report", icon: "flagOutlined", title: "Report", danger: true },

  ({ official }) => !official && { key: "delete", icon: "deleteOutline", title: "Delete chat", danger: true },
];

/** What the page of a chat offers, card by card. */
export function contactRows(app: AppState, conversation: Conversation) {
  const { contact } = conversation;
  // A group has no account of its own here, so every row that asks for an account or a person
  // falls away for it.
  const account = isGroup(contact) ? undefined : contact.accountId;
  const official = app.contacts.isOfficial(account);
  // For the official account, `account` stays set while `person` is empty. It can thus be muted,
  // but not blocked, reported, verified or called.
  const person = official ? undefined : account;
  // The strict comparison matters: a group chat without its group record gives `undefined`, not
  // `false`, and so offers no calls.
  const canBeCalled = isGroup(contact) ? conversation.group?.ended === false : person !== undefined;
  const partner = { app, conversation, account, official, person, canBeCalled };
  // A falsy answer becomes an empty array, which `flatMap` flattens to nothing, while a row passes
  // through as it is. Three offers that give a row, `false` and a row thus leave two rows.
  const offered = (offers: Offer[]) => offers.flatMap((offer) => offer(partner) || []);
  return { actions: offered(actions), settings: offered(settings), dangers: offered(dangers) };
}

/**
 * Anybody with an account gets this row, the official one included. For all other chats, groups
 * among them, the group rules decide.
 */
function disappearRow({ app, conversation, account }: Partner): ContactRow | undefined {
  if (!account && !app.groups.admin.groupCanSetDisappear(conversation)) return undefined;
  const seconds = app.disappearing.disappearForId(conversation.contact.id);
  // Zero seconds means off. With 3600 the row has the filled icon, the label for 3600 and a lit
  // switch; with 0 it has the outlined icon and no subtitle.
  const on = seconds > 0;
  return {
    key: "disappear",
    icon: on ? "timer" : "timerOutlined",
    title: "Disappearing messages",
    subtitle: on ? disappearLabel(seconds) : undefined,
    on,
  };
}

/**
 * There is one picture for both sides, so the line only tells whose choice it was, or invites the
 * user to set one.
 */
function backgroundLine(picture: { byMe: boolean } | undefined): string {
  if (!picture) return "Set a picture for both of you";
  return picture.byMe ? "Your picture, for both of you" : "Their picture, for both of you";
}

function deleteEditRow({ app, person }: Partner): ContactRow | undefined {
  if (!person) return undefined;
  // The switch is the reverse of what is stored: keeping the originals is "off", since then their
  // deletions and edits don't reach the user's copy.
  const on = !app.originals.keepsOriginalsFrom(person);
  const subtitle = on
    ? "On · when they delete or edit a message, your copy changes too"
    : "Off · you keep the original of what they send you, and they are told";
  return { key: "delete_edit", icon: "publishedWithChanges", title: "Delete & Edit", subtitle, on };
}

function galleryRow({ app: { chatSettings }, person }: Partner): ContactRow | undefined {
  if (!person) return undefined;
  const on = chatSettings.savesToGallery(person);
  // Whether saving is on has been settled above. This picks only the explanation: with a choice
  // made for this chat the words end in "set here", otherwise they point to the general setting.
  const [whenOn, whenOff] = chatSettings.galleryOverriddenFor(person)
    ? ["On for this chat · set here", "Off for this chat · set here"]
    : ["On · as in Settings → Privacy", "Off · as in Settings → Privacy"];
  const subtitle = on ? whenOn : whenOff;
  return { key: "gallery", icon: "download", title: "Download media to Downloads", subtitle, on };
}
