ALTER TABLE characters ADD COLUMN gender TEXT CHECK (gender IS NULL OR gender IN ('male', 'female'));

UPDATE characters
SET gender = dna_json ->> '$.gender'
WHERE CASE WHEN json_valid(dna_json) THEN dna_json ->> '$.gender' IN ('male', 'female') END;
