ALTER TABLE shots ADD COLUMN generation_contract_json TEXT NOT NULL DEFAULT '{}';
