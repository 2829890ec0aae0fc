-- What has changed in a large canvas since its whole text was written: the latest version of each changed part. A part is an
-- entity of one of the document's lists; without an entity, the order of the list; without a list, all else, which every save
-- writes and which therefore has the document's revision and time.
CREATE TABLE canvas_document_changes (
  project_id TEXT NOT NULL REFERENCES canvas_documents (project_id) ON DELETE CASCADE,
  list TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  updated_at TEXT NOT NULL,
  value_json TEXT NOT NULL,
  PRIMARY KEY (project_id, list, entity_id)
);
