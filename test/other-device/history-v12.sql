-- A history of an old Velmura, as SQLCipher itself writes it:
--   sqlcipher history-v12.db < history-v12.sql
PRAGMA key = 'it''s old';
CREATE TABLE contacts (id TEXT PRIMARY KEY, nickname TEXT NOT NULL, handle TEXT NOT NULL, online INTEGER NOT NULL DEFAULT 0, account_id TEXT, unread INTEGER NOT NULL DEFAULT 0, sort_ts INTEGER NOT NULL DEFAULT 0);
CREATE TABLE messages (id TEXT NOT NULL, contact_id TEXT NOT NULL, body TEXT NOT NULL, mine INTEGER NOT NULL, ts INTEGER NOT NULL, view_once INTEGER NOT NULL DEFAULT 0, status INTEGER NOT NULL DEFAULT 3, wire_id TEXT, read_receipt_sent INTEGER NOT NULL DEFAULT 0, server_id TEXT, viewed INTEGER NOT NULL DEFAULT 0, reply_text TEXT, deleted INTEGER NOT NULL DEFAULT 0, reaction TEXT, media_kind INTEGER NOT NULL DEFAULT 0, blob_id TEXT, content_type TEXT, media_name TEXT, media_size INTEGER, media_path TEXT, media_key TEXT, edited INTEGER NOT NULL DEFAULT 0, expires_at INTEGER NOT NULL DEFAULT 0, system INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (contact_id, id));
CREATE INDEX idx_messages_contact ON messages (contact_id, ts);
CREATE INDEX idx_messages_wire ON messages (wire_id);
CREATE TABLE sessions (account_id TEXT PRIMARY KEY, state TEXT NOT NULL);
INSERT INTO contacts (id, nickname, handle, account_id, sort_ts) VALUES ('c1','Ann','velmura:ann','acc',5), ('c2','Ann again','velmura:ann','acc',9);
INSERT INTO messages (id, contact_id, body, mine, ts, status, wire_id) VALUES ('m1','c1','one',1,1000,2,'w1'), ('in1','c1','two',0,2000,3,'w2'), ('m1','c2','three',1,3000,3,'w3');
INSERT INTO sessions VALUES ('acc|dev','{}');
PRAGMA user_version = 12;
