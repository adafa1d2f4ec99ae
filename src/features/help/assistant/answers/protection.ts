import { topic } from "../guide.ts";

/** Keeping people and devices out, and looking after the account. */
export const protection = [
  topic(
    "blocking",
    "block 6, unblock 7, blocked 5, block someone 8",
    "Choose Block on the person’s contact page, or right-click their chat. You can block messages, calls or everything, and they aren’t told. Blocked chats stand at the end of your list, where you can unblock them. Behind the lock Velmura can’t tell who calls, so their call may ring there, but never connects.",
  ),
  topic(
    "requests",
    "message request 8, chat request 8, stranger 5, request 4, unknown person 6",
    "A first message from somebody you haven’t added waits as a request above your chats. Until you accept it or reply, nothing goes back to them: no receipt, no name, no picture, no sign that you are online.",
  ),
  topic(
    "abuse",
    "report 6, harassment 7, harass 7, abuse 6, abusive 6, threat 5, report someone 8",
    "Choose Report on the person’s contact page. The messages that you report are sent, readable, to your relay’s support board, with proof of who sent them, and the person is blocked. Velmura can’t reach emergency services: if you are in danger, call them.",
  ),
  topic(
    "panic",
    "quiet switch 9, duress 8, panic 7, decoy 7, forced to unlock 9, hidden chats 7",
    "Settings → Security → Quiet switch sets up a second way in, which opens a Velmura with only the chats that you chose. Nothing is sent or received there, and you can have one person told when it is used. It doesn’t hide Velmura from somebody who examines the disk.",
  ),
  topic(
    "opsec",
    "stay safe 7, safety tips 8, best practices 7, opsec 8, more secure 6, journalist 6, activist 6",
    "Keep your twelve words on paper and nowhere else. Set a PIN, turn on the lock, and encrypt this computer’s disk. Compare safety numbers with the people who matter, and use disappearing messages for what shouldn’t last. No messenger can protect you from a program that spies on your computer.",
  ),
  topic(
    "applock",
    "app lock 8, lock 4, lock the app 8, lock velmura 8, password 4, passcode 5",
    "Turn on the lock under Settings → Security. While Velmura is locked its keys and chats are out of memory and its connection is closed, so a notification can say no more than “New message”. The padlock above your chats locks it at once.",
  ),
  topic(
    "not_me",
    "not me 8, security alert 8, someone signed in 9, unknown device 8, hacked my account 8",
    "When another device joins your account or somebody tries your PIN, a card warns you. If it wasn’t you, choose “Not me”: that device is blocked and erases itself, and you choose a new PIN. Without a PIN you can only remove it. Whoever it was may have your twelve words.",
  ),
  topic(
    "approve_devices",
    "approve 6, approval 6, approve new devices 9, new device waiting 8",
    "Under Settings → Account → Linked devices you can ask that each new device be approved. It then waits, even with the right words, until you let it in from a device that you already have.",
  ),
  topic(
    "verified",
    "safety number 9, verify a contact 8, verify 4, fingerprint of the key 8, key changed 7, man in the middle 8",
    "Open a contact’s page and choose “Verify safety number”. If the two of you see the same 60 digits, compared in person or on a call, nobody stands between you. Velmura tells you when their keys change afterwards.",
  ),
  topic(
    "notifications",
    "notification 5, alert 3, banner 4, not notified 7",
    "Settings → Notifications decides when a banner appears and what it may show. Your browser must allow notifications for Velmura’s window. You can mute a single chat from its menu.",
  ),
  topic(
    "notif_avatar",
    "photo on notifications 9, picture in notifications 9, sender photo 8",
    "Settings → Notifications → Sender photo on notifications decides whether a notification shows the sender’s picture or Velmura’s logo. Turn it off if others can see your screen.",
  ),
  topic(
    "notif_centre",
    "reply from a notification 9, reply from notification 9, notification centre 8, notification center 8, mark as read 6",
    "Where your browser and system offer buttons on notifications, you can mark a chat as read or answer it from there. A chat’s notification goes by itself once you have read it, or when its message is taken back.",
  ),
  topic(
    "backup",
    "backup 6, back up 6, backups 4, cloud 4",
    "This build makes no backups, so your chats exist only on the devices that received them. Your twelve words bring back the account, but not its history. You can save your contacts under Settings → Back-Up & Storage → Export contacts, and a single chat with “Export chat”.",
  ),
  topic(
    "linking",
    "link a device 8, second device 8, another device 7, linked device 7, multiple devices 8, two devices 7",
    "Sign in on the other computer with your twelve words, and your PIN if you have one. From then on both get new messages; the earlier history stays where it is. Settings → Account → Linked devices lists them. Linking by a scanned code is not in this build.",
  ),
  topic(
    "rename",
    "rename a contact 9, edit name 8, nickname 6, rename 5",
    "Right-click a chat, or open the contact’s page, and choose “Edit name”. The name that you give somebody stays on this device: they never see it, and neither does anybody you send their card to.",
  ),
  topic(
    "profile_pic",
    "profile picture 7, profile photo 7, avatar 5, my picture 6, display picture 7",
    "Choose and crop one under Settings → Account → Profile picture, or remove it there. It is sealed for each of your contacts, so the relay never sees it. It is optional, and without one they see a plain figure.",
  ),
  topic(
    "invite",
    "invite 6, invitation 6, invite link 8, invite a friend 9",
    "Click “New chat”, then “Add :Handle” and “Share invite”, and pass the link on in any way you trust. Your friend pastes it into the same sheet of their Velmura, which must use the same relay as yours.",
  ),
  topic(
    "upi",
    "upi 8, payment 6, request money 8, send money 7, pay 4",
    "A payment request is a card with an amount, a UPI address and a QR code. Velmura moves no money and can’t know whether any was paid: you pay in your own UPI app, and then mark the card as paid.",
  ),
  topic(
    "official",
    "official 4, this chat 3, who is this 4, assistant 4, bot 3, are you real 4, who is velmura 7, velmura handle 5, official account 6, official handle 6, official channel 6, seal 3, the assistant 6",
    "This is :Velmura, the official chat. Its answers are computed on your device from a guide that is built into the program. No model is consulted, and your questions are not sent anywhere. Anybody else who calls themselves Velmura is not us, and we never ask for your twelve words.",
  ),
];
