-- The revision lies behind the whole document in its row, so telling the version would read all of that.
CREATE INDEX idx_canvas_documents_version ON canvas_documents (project_id, revision, updated_at);
