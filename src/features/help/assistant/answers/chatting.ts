import { topic } from "../guide.ts";

/** Chats, media and calls. */
export const chatting = [
  topic(
    "features",
    "feature 4, all features 5, feature list 5, list down 3, what can velmura do 5, capabilities 4, everything 2, what can it do 7, what can i do 6, list of features 7, all the features 6, features 5",
    "Velmura has chats of two and groups of up to 64, with photos, videos, files and voice notes, and voice and video calls in both. You can reply, react, edit, forward, pin and search, send polls, places and contact cards, let messages disappear, and post Vazads that last a day. Circles sort your chats, Reruv notebooks keep what matters, and the Data tab finds every picture and link again. It locks, warns you when somebody touches your account, and comes back from twelve words. Zidure is its public side.",
  ),
  topic(
    "what_is",
    "what is velmura 5, velmura 1, about 2, who are you 4, what does velmura do 6, what is this app 6, this app 3, explain velmura 5, tell me about velmura 6, what is it 3",
    "Velmura is a private messenger. Twelve words make your keys on this computer, everything you send is sealed here, and a relay passes the envelopes on without being able to read them. It asks for no name, phone number or email address.",
  ),
  topic(
    "e2ee",
    "end to end 6, encryption 5, encrypted 5, e2ee 8, is it secure 5, is it safe 4, who can read 5, secure 5, safe 4, encrypt 5, private 3, privacy 3, velmura safe 6, velmura secure 6, app secure 8, app safe 8, data encrypted 8, messages private 7, chats private 7",
    "Every message, file and call is encrypted on your device and opened only on the devices of the people in the chat. The relay has no key to any of it, and there is no switch that turns this off. To be sure who is at the other end, compare safety numbers on their contact page.",
  ),
  topic(
    "phrase",
    "recovery phrase 7, 12 words 7, twelve words 7, recovery words 7, seed phrase 6, mnemonic 6, phrase 4, my words 3, secret words 7, backup words 8, recovery key 6",
    "Your twelve words are your account: they make all its keys. Read them under Settings → Account → Recovery phrase, and write them on paper. Anybody who has them can sign in as you, and nobody can give them back to you if you lose them.",
  ),
  topic(
    "phrase_custom",
    "choose my own words 9, own recovery phrase 9, custom phrase 8, change my words 9, change my recovery phrase 10, new words 6, knows my 12 10, knows my twelve 10, knows my words 9, knows my recovery 10, saw my 12 10, saw my words 9, change my 12 10, change my twelve 10, change the words 8, leaked 7, has my 12 10, has my twelve 10, has my words 9, has my recovery 10, seen my 12 10, seen my twelve 10, seen my words 9, new recovery 9",
    "The words are drawn at random, because words that a person picks can be guessed. If somebody may have seen yours, look under Settings → Account → Linked devices for devices that aren’t yours, and choose “Not me” for them. Then Settings → Account → Move to new recovery words gives the account new ones. The row is there if your relay offers it.",
  ),
  topic(
    "data",
    "what data 6, my data 4, collect 4, data do you 6, do you store 6, tracking 5, analytics 5, sell my data 8, track me 7, telemetry 7",
    "Your chats, contacts and keys lie encrypted on this computer. The relay keeps a random account ID, your public keys, a list of your devices, and sealed envelopes until you fetch them. There is no tracking, no automatic crash report, and no advertising in your chats. The whole list is under Settings → About Velmura → Privacy policy.",
  ),
  topic(
    "relay",
    "relay 4, what is the relay 7, what is a relay 7, server 3, own server 6, own relay 7, self host 7",
    "The relay is the server that holds sealed envelopes until their reader fetches them. It can’t open them. Velmura brings one of its own, so it may run on this computer or be run by somebody you know. People who write to each other need the same relay, and so do all your devices.",
  ),
  topic(
    "pq",
    "post quantum 7, ml kem 8, ml dsa 8, kyber 7, pq 5",
    "Beside the usual keys, Velmura agrees on secrets with ML-KEM-1024, renews them with ML-KEM-768 and signs with ML-DSA-65, which are made to withstand quantum computers. An attacker would have to break both kinds. Settings → Security → Post-quantum protection runs a self-test on this device.",
  ),
  topic(
    "delete_account",
    "delete my account 8, delete account 8, remove my account 8, close my account 8, delete identity 7, delete my identity 7, delete all my data 9, delete my data 9, deactivate 7, delete my profile 6, erase my account 8, cancel my account 8",
    "Settings → Account → Delete my identity on this device erases everything here, and your other devices go on. Settings → Account → Delete my account everywhere also removes the account from the relay and from all its devices. A profile in Zidure stays unless you delete it there first. Neither can be undone, and neither takes back what others have received.",
  ),
  topic(
    "disappearing",
    "disappearing 6, disappear 6, self destruct 7, timer 4, vanish 5, auto delete 6, disappearing message 8, temporary message 8, expiring message 8, delete automatically 8, automatically delete 8",
    "Click the timer in the message field. “Disappear chat” makes every new message vanish on both sides after the time you choose, and “Disappear message” does so for the next one only. Documents and very large files have no timer, and Velmura tells you before you send one.",
  ),
  topic(
    "viewonce",
    "view once 8, one time photo 7, open once 7, burn 4, viewonce 8, only once 9",
    "Choose “View once” from the timer in the message field, or in the sheet that asks for a caption. The other side can open the message one time, and then it is erased. A computer can’t stop screenshots, and nothing stops a camera pointed at the screen.",
  ),
  topic(
    "edit_message",
    "edit a message 8, edit message 8, edit 4, typo 5, correct a message 7, edit my message 8, edit a sent 8, change a message 7, change my message 7, edited 5",
    "Open the menu of a text that you sent, with a right click or its small arrow, and choose Edit. The other side gets the new text, marked as edited. If they have turned “Delete & Edit” off for you they keep the original, and Velmura says so first.",
  ),
  topic(
    "delete_message",
    "delete a message 8, delete message 8, unsend 7, delete for everyone 8, take back 5, delete to both 8, wrong person 8, wrong chat 8, delete my message 8, delete a sent 8, delete a text 8, delete a photo 8, remove a message 8, remove message 8, recall 6, delete 3",
    "Open the message’s menu and choose “Delete for me”. One that you sent also has “Delete to Peer” and “Delete to Both”, which remove their copy when their device hears of it, unless they have turned “Delete & Edit” off for you. Nothing makes them forget what they have read.",
  ),
  topic(
    "delete_edit",
    "delete edit 8, keep the original 8, keep originals 8, stop them deleting 8, prevent deleting 7",
    "On a contact’s page, “Delete & Edit” decides whether that person’s deletions and edits change your copy too. Turned off, you keep the original of what they send you, and their Velmura tells them that you do.",
  ),
  topic(
    "reactions",
    "reaction 5, react 5, emoji 4, thumbs up 5, like a message 6",
    "Open a message’s menu and pick one of the emoji at its top, or any other with the plus beside them. A reaction is sealed like a message, and choosing another one replaces it. Settings → Experience → Message actions can put a button for it beside each message. To put an emoji into a text, click Stickers below the message field, then Emoji.",
  ),
  topic(
    "reply_forward",
    "reply 5, forward 5, quote 4, forward a message 7, answer a message 6, forward message 7, forwarding 5, reply to 5",
    "A message’s menu has Reply, which quotes it above your answer, and Forward, which sends a copy to other chats. Polls, places and other cards can’t be forwarded, nor can view-once messages and those whose sender has forbidden it.",
  ),
  topic(
    "quick_actions",
    "quick actions 8, double tap 7, double click 7, shortcut icons 7, message menu 6",
    "Settings → Experience → Message actions lets you put shortcut icons beside each bubble, choose what a double click beside a message’s words does, and decide which entries the menu of a message shows.",
  ),
  topic(
    "typing",
    "typing 4, typing indicator 5, is typing 4",
    "While you write, the other side sees that you are typing, and nothing of what you type. Somebody whose request you haven’t accepted is told nothing, and neither is a group of more than sixteen.",
  ),
  topic(
    "pins_archive",
    "pin a message 8, pinned 5, archive 6, archived 6, unarchive 7, hide a chat 6, pin message 8, pin a chat 8, pin chat 8, pin a conversation 8, unpin 7, archive a 6",
    "Pin a message from its menu, and it stays in a strip above the chat. Chats can’t be pinned, but you can star them. To put a chat of two away, right-click it in the list and choose Archive: it moves to “Archived :Handles” below the others, and comes back the same way.",
  ),
  topic(
    "search",
    "search 4, find message 4, find chat 3, find a message 6, search chat 6, search for 4",
    "The field above your chats searches names and the texts of all messages. Inside a chat, press Ctrl+F, or choose “Search chat” in its menu. Searching happens on this computer, in its encrypted history, and nothing of it is sent anywhere.",
  ),
  topic(
    "polls",
    "poll 9, vote 5, voting 5, survey 4, use poll 7, vote anonymous 8, anonymous vote 8",
    "In a group, click Poll below the message field, and give two to ten options. Members can change or withdraw their vote. With “Anonymous votes” nobody is shown who chose what, but nobody can check the count either. Admins can turn on “Only admins create polls” in the group’s info.",
  ),
  topic(
    "contactshare",
    "share a contact 8, contact card 8, send a contact 8, introduce 4, share contact 8, send contact 8",
    "Click the :Handle button below the message field to send somebody’s card. It carries their :Handle and Account ID, never the name that you gave them, and the reader can connect to them from it.",
  ),
  topic(
    "location",
    "location 6, live location 8, where i am 6, gps 5, map 3, my position 7, sharing my location 8, share my location 8",
    "Location, below the message field, sends where you are: once, or live for 5 minutes to an hour, sealed like any message. A live one ends early with “Stop sharing”, or when Velmura is locked or closed. Many computers can’t tell where they are: then Velmura says so, and never guesses.",
  ),
  topic(
    "note_links",
    "link preview 8, link 3, links in messages 7, preview card 7, url 4",
    "When you type a link, this computer fetches the page and seals a small card into your message, so that site sees your network address. The reader’s device fetches nothing. Turn it off under Settings → Privacy → Link previews I send.",
  ),
  topic(
    "offline",
    "offline 5, no internet 6, without internet 6, no connection 6, airplane 5, without wifi 7, without wi fi 7, no wifi 7, no network 6",
    "You can read and write without a connection. What you write is kept on the disk and leaves when Velmura reaches the relay again, also after a restart. What others send you waits at the relay for up to 30 days. After that, it comes once their Velmura runs too.",
  ),
  topic(
    "media",
    "send a photo 7, send a file 7, send a video 7, attachment 5, attach 5, photo 3, file size 6, document 4, send a picture 7, send picture 7, send photo 7, send an image 7, send image 7, send file 7, send video 7, send a document 7, pdf 6, picture 3, image 3, video 3, file 3, download 4, save a photo 8, save photo 8, save a picture 8, save a video 8, save a file 8, large file 7, big file 7, upload 4",
    "Use the buttons below the message field, or paste or drop a file into the chat. Each file is sealed under a key of its own, and can be as large as your relay allows: 2 GB unless it was set otherwise. Photos and MP4 videos lose the place and time at which they were taken; other files keep them, and so does a video under Docs. What you receive stays sealed until you save it, from its viewer or with Download in its menu.",
  ),
  topic(
    "voicenotes",
    "voice note 8, voice message 8, record audio 6, audio message 7, microphone button 6, voice recording 7, send audio 7, voice memo 8",
    "With an empty message field, the button beside it records a voice note. The browser asks for the microphone the first time. The recording is sealed before it touches the disk, and plays in its bubble.",
  ),
  topic(
    "stickers",
    "sticker 9, gif 5, send a gif 7",
    "Stickers and GIFs have buttons of their own below the message field. “Classic stickers” leads to those that come with Velmura and to your own packs. A GIF is a file of yours: there is no GIF search.",
  ),
  topic(
    "camera",
    "camera 5, take a photo 8, take a picture 8, record a video 8, webcam 6, trim 5, use the camera 7, selfie 6",
    "The camera button below the message field takes a photo or a video. You see it first, can trim a video, and can mark either as One-time. What you discard is never written to the disk, and the camera is off as soon as you leave.",
  ),
  topic(
    "protect_content",
    "protect a chat 8, protect chat 8, protected chat 7, disable screen shot 9",
    "“Disable Screen Shot” in the menu of a chat of two asks the other side’s app to block screenshots and screen recording in that chat. Velmura on a computer can’t block them and can’t notice all of them, and a camera can always photograph a screen.",
  ),
  topic(
    "screenshots",
    "screenshot 9, screen shot 5, screen recording 6, screen capture 6, block screenshot 8, prevent screenshot 8",
    "A computer gives a program no way to block screenshots or to notice all of them, so assume that whatever you send can be kept. Settings → Security → Screenshot protection asks the apps of the people you write to for a block, where their device has one.",
  ),
  topic(
    "stories",
    "story 5, stories 6, vazad 8, flashes 6, flashback 6, status update 6",
    "A Vazad is words, a photo, a video or a sound that your contacts see for a day, above their chats. Click your avatar and choose “New Vazad”. “My Flashes”, in the same menu, shows who has seen yours, and lets you take it down early.",
  ),
  topic(
    "avatar_flash_privacy",
    "who can see my photo 9, who sees my picture 9, hide my profile picture 10, picture privacy 8, can see my profile 10, sees my profile 10, can see my picture 9, can see my avatar 9, hide my photo 9, hide my picture 10, hide my avatar 9, who can see my 5, hide my profile 8",
    "Your profile picture and your Flashes go, sealed, to the people you have a chat of two with, and not to somebody you have blocked or whose request you haven’t accepted. The relay can’t see them. Settings → Privacy → Avatar & Vazad narrows that to some people, or to nobody.",
  ),
  topic(
    "no_save",
    "allow saving 8, no save 7, prevent saving 8, stop forwarding 8, cannot be saved 7",
    "Choose “Don’t allow saving” from the timer in the message field. Your next message then can’t be saved, shared, forwarded or copied in their Velmura. It can’t stop a screenshot on a computer, or a photo of the screen.",
  ),
  topic(
    "india_number",
    "verify my number 8, number verification 8, india 5, sms verification 8, sim 4",
    "Velmura itself needs no phone number. Whoever runs a relay can be required to ask for a verified one, for instance in India. Then Velmura shows you a code to send by one SMS from your phone, and the relay keeps the number only sealed.",
  ),
  topic(
    "lastseen",
    "last seen 8, online status 8, appear offline 8, show when i m online 9, presence 5, online 3, i am online 7, i m online 7, invisible 6, hide online 8",
    "Settings → Privacy has “Show when I’m online” and “Show my last seen”. Both work both ways: what you hide, you don’t see of others. To hide from one person only, open their contact page and choose “Online & last seen”.",
  ),
  topic(
    "readreceipts",
    "read receipt 8, tick 5, blue tick 7, delivered 4, has read 5, check marks 6, receipt 6, seen my message 7, read my message 4",
    "The mark beside a message you sent tells whether it is still sending, has reached the relay, was delivered to their device, or was read. Somebody whose request you haven’t accepted learns none of that from you. There is no switch that turns receipts off.",
  ),
  topic(
    "calls",
    "call 4, voice call 7, video call 7, make a call 7, phone call 6, calling 4, help with call 9, call someone 6, ring someone 6",
    "The buttons in a chat’s header start a voice or a video call with that person, or with everybody in a group. Sound and picture are encrypted end to end. All their devices ring while Velmura runs there, and the first to answer takes the call. “Add” brings more people into it.",
  ),
  topic(
    "caller_privacy",
    "hide my identity when calling 10, caller id 8, anonymous call 8, hide caller 8, who is calling 6",
    "Under Settings → Privacy, “Hide my identity when calling” makes their ring screen say “Velmura call” in place of your name, and “Hide caller identity when I receive” does the same on yours, for calls in public.",
  ),
  topic(
    "ringtones",
    "ringtone 7, ring tone 7, caller tune 8, notification sound 8, change the sound 7",
    "Settings → Notifications has your ringtone and the sound of notifications. You can take one of Velmura’s tunes, a sound of the computer’s or a track of your own, and a contact’s page has a ringtone for that person alone.",
  ),
  topic(
    "noise",
    "noise 6, noise cancellation 8, echo on calls 7, background noise 8",
    "Settings → Experience → Voice & transcripts → Noise cancellation has this computer filter echo and noise out of your microphone during calls. It happens before the sound is encrypted, and nothing is sent elsewhere for it.",
  ),
  topic(
    "call_history",
    "call history 8, call log 8, missed call 8, recent calls 8, calls tab 8",
    "Each call leaves a card in its chat and a row in the Calls tab, where you can call back, remove rows or export the list. The list lies encrypted on this computer only, and a chat’s calls go when you delete the chat.",
  ),
  topic(
    "groups",
    "group 4, create a group 8, new group 7, make a group 8, group chat 6, create group 8, start a group 8, use group 7",
    "Click “New chat” and then “Create ::New group”, name it and tick its members. They needn’t know each other. A click on the group’s name shows who is in it, and what admins can change.",
  ),
];
