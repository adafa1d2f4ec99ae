import { topic } from "../guide.ts";

/** What can be set and sorted. */
export const settings = [
  topic(
    "calm",
    "calm mode 8, animation 5, reduce motion 8, calm 4",
    "Settings → Experience → Appearance → Calm mode reduces motion and dims the glow behind the screens. Velmura also follows your system’s wish for less motion without being told.",
  ),
  topic(
    "theme",
    "theme 5, dark mode 8, light mode 8, dark theme 8, appearance 5, font 6, text size 8, text bigger 8, bigger text 8, larger text 8, zoom 3, night mode 8",
    "Settings → Experience → Appearance has light and dark themes, and one that follows your system. Custom Themes, on the same page, lets you colour bubbles, backgrounds and buttons yourself. The size of the text follows your browser’s zoom and font size.",
  ),
  topic(
    "language",
    "language 6, translate 5, translation 5, hindi 6, kannada 6",
    "Choose a language under Settings → Experience → Appearance. There are English, German, Spanish, French, Portuguese, Hindi and Kannada. I answer in English only.",
  ),
  topic(
    "platforms",
    "platform 5, linux 6, which devices 7, operating system 7, runs on 6",
    "This Velmura runs on a computer with Node.js and opens in a window of its browser. It is made for Linux, macOS and Windows, but only on Linux has it been tried thoroughly.",
  ),
  topic(
    "diagnostics",
    "diagnostics 7, log file 7, debug 5, logs 4",
    "Settings → About Velmura → Diagnostics shows what Velmura has done in this run, without messages, keys or names, and can measure your network. The log leaves this computer only when you copy or share it, and with a ticket unless you switch that off there.",
  ),
  topic(
    "censorship",
    "censorship 8, censored 8, firewall 6, vpn 6, proxy 6, banned in my country 8",
    "Velmura talks to its relay over ordinary web connections, and remembers other addresses that the relay names for itself. It has no built-in way around a network that blocks the relay. It works through a VPN that your computer uses.",
  ),
  topic(
    "saved_messages",
    "saved messages 8, note to self 8, notes to myself 8, reruv 8, notebook 7, note 4, save a message 8, save message 8, bookmark 7, message myself 8",
    "A Reruv is a notebook on this device. Write notes in it, or file a message there with Reruv in its menu: a filed message follows its original when that is edited or deleted. You find your notebooks in the View menu above the chats.",
  ),
  topic(
    "status_line",
    "veze 8, status 4, my status 7, bio 5, about line 6",
    "Your Veze is one line that your contacts see beside your name. Write it under Settings → Account → Veze. It is sealed for each of them, and the relay never sees it.",
  ),
  topic(
    "circles",
    "circle 9, folder 4, organise my chats 8, organize my chats 8, sort my chats 8, use circle 7",
    "A circle groups chats on this device only, and nobody else ever learns of it. Right-click a chat and choose “Add to circle”. The View menu above the chats then shows one circle at a time.",
  ),
  topic(
    "avatar_views",
    "who viewed my 9, who saw my picture 9, who has seen my picture 9, picture views 8",
    "When a contact opens your profile picture, their Velmura tells yours, and you can see who did under Settings → Account → Profile picture. In the same way, they learn it when you open theirs.",
  ),
  topic(
    "storage_space",
    "storage 5, disk space 8, free up space 8, taking up space 8, clear cache 7, too much space 8, running out of space 8, cache 5",
    "Settings → Experience → Media & Data → Storage on this device shows what your history and files weigh, and clears temporary files. To free more, delete large items in the Data tab. While less than 200 MB of the disk are free, photos and files wait, so that texts still come.",
  ),
  topic(
    "sticker_packs",
    "sticker pack 9, install stickers 9, more stickers 8",
    "In a chat, open Stickers below the message field, then “Classic stickers”, and tap the plus to install a pack that you have as a file. Velmura takes only packs that its publisher has signed.",
  ),
  topic(
    "undo_delete",
    "undo 7, deleted by mistake 9, recover a deleted 9, undelete 8, recover deleted 9, restore deleted 9, restore a deleted 9, accidentally deleted 9, deleted by accident 9, get back a deleted 9, deleted message 6",
    "“Delete for me” gives you a moment to choose Undo. After that, and for all other kinds of deleting, only a backup made earlier may still have the message.",
  ),
  topic(
    "send_later",
    "schedule 6, scheduled 6, send later 8, schedule a message 9",
    "Write your text, then right-click or hold the send button and choose a time. It waits above the message field, where you can cancel it. Velmura must be running and unlocked for it to leave; otherwise it goes as soon as it is. When that is more than a day late, it waits until you send or cancel it.",
  ),
  topic(
    "blocked_or_down",
    "can t connect 7, cannot connect 7, not connecting 7, unreachable 6, connection problem 7, won t connect 7, doesn t connect 7, connecting 4, cant connect 7",
    "A card above your chats tells whether you are offline, or online with a relay that doesn’t answer. Settings → About Velmura → Diagnostics can measure the way to it. What you write meanwhile is kept, and leaves by itself later.",
  ),
  topic(
    "updates",
    "updates 4, automatic update 8, auto update 8, are updates safe 9",
    "Velmura looks for a newer build when it starts and every half hour. It installs only what the publisher has signed, so neither the relay nor the network can slip you another program.",
  ),
];
