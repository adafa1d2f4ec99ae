import { topic } from "../guide.ts";

/** Keeping people and devices out, and looking after the account. */
export const protection = [
  topic(
    "blocking",
    "block 9, unblock 7, blocked 5, block someone 8, blocking 6, block a 5, stop someone 6",
    "Choose Block on the person’s contact page, or right-click their chat. You can block messages, calls or everything, and they aren’t told. What somebody writes while their messages are blocked never arrives, also after you unblock them. Blocked chats stand under “Blocked :Handles” at the end of your list, where you can unblock them. Behind the lock Velmura can’t tell who it is: there you may see “New message”, and their call may ring, but never connects.",
  ),
  topic(
    "requests",
    "message request 8, chat request 8, stranger 5, request 4, unknown person 6, i don t know messaged 9, someone i don t know 7",
    "A first message from somebody you haven’t added waits as a request above your chats. Until you accept it or reply, nothing goes back to them: no receipt, no name, no picture, no sign that you are online.",
  ),
  topic(
    "abuse",
    "report 6, harassment 7, harass 7, abuse 6, abusive 6, threat 5, report someone 8, harassing 7, harassed 7, bully 7, bullying 7, stalking 7, stalker 7, threatening 7, report a user 8, report a person 8, report a message 8",
    "Choose Report on the person’s contact page. The person is blocked. Unless you switch that off, the chat’s newest 2,000 messages, yours too, go readable to your relay’s support board, with proof of the sender where there is one. To send only some, select them and choose Report. Velmura can’t reach emergency services: if you are in danger, call them.",
  ),
  topic(
    "panic",
    "quiet switch 9, duress 8, panic 7, decoy 7, forced to unlock 9, hidden chats 7, hide my chats 8, hide chats 8, secret chat 7, hidden chat 7",
    "Settings → Security → Quiet switch sets up a secret pattern of taps, which opens a Velmura with only the chats that you chose. Nothing is sent or received there, and you can have one person told when it is used. Use it with the lock on, since reloading the window opens the real Velmura. It keeps out whoever uses Velmura’s window, not somebody who opens the browser’s developer tools, runs other programs as you or examines the disk.",
  ),
  topic(
    "opsec",
    "stay safe 7, safety tips 8, best practices 7, opsec 8, more secure 6, journalist 6, activist 6",
    "Keep your twelve words on paper and nowhere else. Set a PIN, turn on the lock, and encrypt this computer’s disk. Compare safety numbers with the people who matter, and use disappearing messages for what shouldn’t last. No messenger can protect you from a program that spies on your computer.",
  ),
  topic(
    "applock",
    "app lock 8, lock 4, lock the app 8, lock velmura 8, password 4, passcode 5, set a password 7, auto lock 8, unlock 4, password protect 8",
    "Turn on “Require unlock” under Settings → Security: your Velmura PIN or your twelve words then open it. With the lock on, the padlock above your chats locks it at once, and notifications then say no more than “New message”. The lock keeps out whoever uses Velmura’s window. It doesn’t stop somebody who opens the browser’s developer tools or runs other programs as you: lock the computer itself when you leave it.",
  ),
  topic(
    "not_me",
    "not me 8, security alert 8, someone signed in 9, unknown device 8, hacked my account 8, hacked 6, compromised 6, someone logged in 9, someone has access 9, someone is using my 9, someone got into 3, somebody got into 3, suspicious 5",
    "When another device joins your account or somebody tries your PIN, a card warns you. If a device isn’t yours, choose “Not me” there or under Settings → Account → Linked devices: it is blocked and erases itself, and you choose a new PIN. Without a PIN you can only remove it. Whoever it was may have your twelve words.",
  ),
  topic(
    "parted",
    "knows my pin 10, know my pin 10, has my pin 9, shared my pin 10, told my pin 9, gave my pin 9, seen my pin 9, shared my words 9, shared my 12 10, shared my twelve 10, gave my words 9, my ex 8, ex partner 9, ex husband 9, ex wife 9, broke up 8, break up 7, separated 6, divorce 6, lock someone out 9, still has access 9, still reads my 9, split up 9, divorced 6, former partner 9, partner knows 10, husband knows 9, wife knows 9, boyfriend knows 8, girlfriend knows 8, he knows my 8, she knows my 8, knows my code 9, knows my password 10, still logged in 9, still linked 8, still gets my 9, reading my messages 8, reads my 8, else can read my 9, out of my account 9, off my account 9, shared my account 10, keeps resetting 10, reset that i 8",
    "Begin with their devices: under Settings → Account → Linked devices, choose “Not me” for each that isn’t yours any more. It is blocked and erases itself, and you choose a new PIN. If there is none, change the PIN under Settings → Account → Velmura PIN: your other devices get nothing new until it is typed there. If they may know your twelve words, choose Settings → Account → Move to new recovery words after that. On a shared computer, turn on “Require unlock” under Settings → Security: your old words open it too until that move is done. If they can use your passkey too, turn off “Come back with a passkey” there first of all, since it replaces the PIN. To hear no more of them, block their chat, and on Zidure their @handle too. What they have read before stays with them.",
  ),
  topic(
    "approve_devices",
    "approve 6, approval 6, approve new devices 9, new device waiting 8",
    "Under Settings → Account → Linked devices you can turn on “Approve new devices”. A new one then waits, even with the right words, until you let it in or deny it from a device that you already have. If nobody answers in 72 hours it joins by itself, so that losing your only device doesn’t lock you out.",
  ),
  topic(
    "verified",
    "safety number 9, verify a contact 8, verify 4, fingerprint of the key 8, key changed 7, man in the middle 8, key has changed 8, keys changed 8, really them 7",
    "Open a contact’s page and choose “Verify safety number”. If the two of you see the same 60 digits, compared in person or on a call, nobody stands between you. Velmura tells you when their keys change afterwards.",
  ),
  topic(
    "notifications",
    "notification 5, alert 3, banner 4, not notified 7, turn off notification 6, getting notification 7, no notification 7, notifications don 6, notifications not 6",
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
    "Where your browser and system offer buttons on notifications, you can mark a chat as read or answer it from there. A chat’s notification goes by itself once you have read it.",
  ),
  topic(
    "backup",
    "backup 6, back up 6, backups 4, cloud 4, backing up 7, save my chats 8, save my messages 7",
    "Under Settings → Back-Up & Storage → Back-up & Restore, add a place: a folder, your own server, a mailbox or Velmura Cloud. Velmura then backs up there every week, also while it is locked, and whenever you tap “Back up now”. If none has arrived for two weeks of trying, a card above your chats says why. Each backup is sealed with your twelve words, so nobody else can open it. To get it back, choose “Restore a backup” there. A backup holds chats, groups and, if you want, media.",
  ),
  topic(
    "linking",
    "link a device 8, second device 8, another device 7, linked device 7, multiple devices 8, two devices 7, two phones 2, on another computer 8, second computer 8, two computers 8, other computer 7, remove a device 9, remove device 9, my devices 6, unlink 7, device 3, sign out other 10, log out other 10",
    "Open Velmura on the other device, and choose “I already use Velmura” and “Link to my other device”: it shows a code. Here, go to Settings → Account → Linked devices. Choose “Link a new device”, and scan the code with the camera or from a picture. From then on both get new messages. Your twelve words stay here: type them on the other one too, under Settings → Account → Recovery phrase, so that it makes backups and goes on without this one. The same page lists your devices, and lets you remove one.",
  ),
  topic(
    "rename",
    "rename a contact 9, edit name 8, nickname 6, rename 5, rename contact 9, name of a contact 8, contact s name 8, contact name 8, friend s name 8",
    "Right-click a chat, or open the contact’s page, and choose “Edit name”. The name that you give somebody stays on this device: they never see it, and neither does anybody you send their card to.",
  ),
  topic(
    "profile_pic",
    "profile picture 7, profile photo 7, avatar 5, my picture 6, display picture 7, change my photo 8, change my picture 8, profile pic 5, profile image 7, dp 5",
    "Choose and crop one under Settings → Account → Profile picture, or remove it there. It is sealed for each of your contacts, so the relay never sees it. It is optional, and without one they see a plain figure.",
  ),
  topic(
    "invite",
    "invite 6, invitation 6, invite link 8, invite a friend 9, invite someone 8, my link 6",
    "Click “New chat”, then “Add :Handle” and “Share invite”, and pass the link on in any way you trust. Your friend pastes it into the same sheet of their Velmura, which must use the same relay as yours.",
  ),
  topic(
    "upi",
    "upi 8, payment 6, request money 8, send money 7, pay 4, payment request 8, ask for money 8, mark as paid 9, money 4",
    "Payment, below the message field of a chat of two, sends a card with an amount and your UPI ID. It is offered only where your account’s region or the computer’s language names India. Velmura moves no money and can’t know whether any was paid: the other person pays in their own UPI app, and then chooses “Mark as paid”.",
  ),
  topic(
    "official",
    "official 4, this chat 3, who is this 4, assistant 4, bot 3, are you real 4, who is velmura 7, velmura handle 5, official account 6, official handle 6, official channel 6, seal 3, the assistant 6",
    "This is :Velmura, the official chat. Its answers are computed on your device from a guide that is built into the program. No model is consulted, and your questions are not sent anywhere. Anybody else who calls themselves Velmura is not us, and we never ask for your twelve words.",
  ),
];
